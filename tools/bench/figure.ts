export interface Figure {
  name: string
  value: number
  unit: string
  goal?: string
  /** How many it takes. */
  requests?: number
  /** Why the work that was measured did not end well. */
  failure?: string
}

/** By name: functions that each measure the figures that need the same preparation. */
export type FigureGroup = Record<string, () => Promise<Figure[]>>
