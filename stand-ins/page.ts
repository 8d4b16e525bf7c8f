export const escaped = (value: string) =>
  value.replaceAll(/[&<>"']/g, (character) => `&#${character.codePointAt(0)};`)

export const page = (title: string, body: string) =>
  `<!doctype html><html lang="ko"><meta charset="utf-8"><title>${escaped(title)}</title>
  <style>body { font: 15px/1.6 system-ui, sans-serif; margin: 2rem; } input, button { font: inherit; margin: .2rem 0; }</style>
  ${body}</html>`
