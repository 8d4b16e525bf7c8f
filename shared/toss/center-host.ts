/** The seller center of Toss Shopping, which pages link to as well. */
export const TOSS_CENTER_HOST = 'shopping-seller.toss.im'
