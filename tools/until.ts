/**
 * How long tests and the demo wait for something to become true. It only matters when something is really broken: on a
 * busy machine everything comes late.
 */
export const PATIENCE_MS = 60_000

/** Waits until the condition is true, and fails when that takes too long. */
export async function until(holds: () => unknown, what = String(holds), patienceMs = PATIENCE_MS) {
  const deadline = performance.now() + patienceMs
  while (!(await holds())) {
    if (performance.now() > deadline) throw new Error(`Never came true: ${what}`)
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
}
