/**
 * Works on so many items at a time, and returns the results in the order of the items. After a failure no other item is
 * begun; it is thrown when nothing is under way any more.
 */
export async function mapConcurrent<Item, Result>(
  items: readonly Item[],
  limit: number,
  map: (item: Item, index: number) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = []
  const left = items.entries()
  let failure: { error: unknown } | undefined
  const worker = async () => {
    for (const [index, item] of left) {
      try {
        results[index] = await map(item, index)
      } catch (error) {
        failure ??= { error }
      }
      if (failure) return
    }
  }
  await Promise.all(Array.from({ length: limit }, worker))
  if (failure) throw failure.error
  return results
}
