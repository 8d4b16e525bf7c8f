/** Leaves the rest of a frame to the browser, which has to lay out what was made. */
const SLICE_MS = 6

/** Does a long piece of work in short ones, so that the page answers the seller in between. */
export async function inSlices<Item>(items: Iterable<Item>, step: (item: Item) => void): Promise<void> {
  let start = performance.now()
  for (const item of items) {
    step(item)
    if (performance.now() - start < SLICE_MS) continue
    await new Promise((resolve) => setTimeout(resolve))
    start = performance.now()
  }
}
