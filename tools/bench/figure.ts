export interface Figure {
  name: string
  value: number
  unit: string
  /** It should be no more than this. */
  goal?: number
  /** How many it takes. */
  requests?: number
  /** Why the work that was measured did not end well. */
  failure?: string
}

/** By name: functions that each measure the figures that need the same preparation. */
export type FigureGroup = Record<string, () => Promise<Figure[]>>

const isMissed = ({ value, goal = Infinity, failure }: Figure): boolean =>
  failure !== undefined || !(value <= goal)

/** The figure beside its goal. */
export function lineOf(figure: Figure): string {
  const { name, value, unit, goal, requests, failure } = figure
  const amount = `${Number(value.toPrecision(4))} ${unit}${requests === undefined ? '' : `, ${requests} requests`}`
  const wanted = goal === undefined ? '' : `goal ${goal}${isMissed(figure) ? ', missed' : ''}`
  return [name.padEnd(44), amount.padEnd(28), wanted, failure].filter(Boolean).join(' ').trimEnd()
}

export const missed = (figures: readonly Figure[]): string[] =>
  figures.filter(isMissed).map(({ name }) => name)
