export const documentTitle = () => document.title
