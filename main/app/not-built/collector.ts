import type { Collector } from '../services'

type Empty = { running: boolean; manualOnly: boolean }

/** Keeps the place of a collector that is not built: it can be switched like one, and never has anything. */
export function emptyCollector<Snapshot extends Empty>(
  empty: Snapshot,
  publish: (snapshot: Snapshot) => void,
): Collector<Snapshot> {
  let manualOnly = true
  const snapshot = () => ({ ...empty, manualOnly })
  const tell = () => publish(snapshot())
  return {
    snapshot,
    start: tell,
    stop() {
      manualOnly = true
      tell()
    },
    setAutomatic(automatic) {
      if (manualOnly !== automatic) return
      manualOnly = !automatic
      tell()
    },
    async refresh() {},
    refreshAfterWake() {},
    clear() {},
    onCollected: () => () => {},
  }
}
