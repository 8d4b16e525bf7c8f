/** How many pieces lines of orders or parts of purchases have together. */
export const piecesIn = (parts: readonly { quantity: number }[]): number =>
  parts.reduce((sum, { quantity }) => sum + quantity, 0)
