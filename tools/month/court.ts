import type { MarketArea } from '../../shared/market/marketplace'
import type { Finding } from './judges/finding'

/** Hears what the judges have found. A fault counts when it lasts, and is named once. */
export class Court {
  /** When each finding appeared, in the time in which all was well. */
  readonly #since = new Map<string, number>()
  readonly #named = new Set<string>()

  constructor(private readonly complain: (finding: Finding, number: number) => void) {}

  get complaints(): number {
    return this.#named.size
  }

  /** `findings`: all of this moment. `wellMsAt`: for how long all has been well until now, at a marketplace or everywhere. */
  hear(findings: Iterable<Finding>, wellMsAt: (market?: MarketArea) => number) {
    const seen = new Set<string>()
    for (const finding of findings) {
      const { text, patienceMs, market } = finding
      const wellMs = wellMsAt(market)
      seen.add(text)
      const since = this.#since.get(text) ?? wellMs
      this.#since.set(text, since)
      if (wellMs - since >= patienceMs) this.name(finding)
    }
    for (const text of this.#since.keys()) if (!seen.has(text)) this.#since.delete(text)
  }

  name(finding: Finding) {
    if (this.#named.has(finding.text)) return
    this.#named.add(finding.text)
    this.complain(finding, this.#named.size)
  }
}
