export interface Figure {
  name: string
  value: number
  unit: string
  goal?: string
}

/** Each group measures figures that need the same preparation. */
export type FigureGroup = Record<string, () => Promise<Figure[]>>
