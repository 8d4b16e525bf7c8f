/*
 * Checks when the season step asks the model, how it cleans the answer, and how the active months
 * follow from the peaks.
 */
import { expect, test } from 'vitest'
import { model } from '../testing'
import { computeActiveMonths, extractSeasonal } from './extract-seasonal'

const words = { core: ['보드 게임'], keywords: [] }
const inCategory = (id?: string) => ({
  productId: 'W000001',
  title: '보드 게임',
  category: { id, fullName: '완구' },
})
const yearRound = { type: 'year-round', peakMonths: [], relevance: 0 }

test('the model is asked only where a season is likely', async () => {
  const known = inCategory('50000221')
  expect(await extractSeasonal(model().ask, known, words)).toMatchObject({
    seasonal: { ...yearRound, activeMonths: [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12] },
  })
  // Each case defeats the shortcut in its own way: a seasonal word among the keywords, one inside
  // a tag (수영 in 수영복), a category that is not listed, and no category id.
  for (const [product, found] of [
    [known, { ...words, keywords: ['여름 놀이'] }],
    [{ ...known, tags: ['수영복'] }, words],
    [inCategory('1'), words],
    [inCategory(), words],
  ] as const) {
    const { ask, requests } = model({})
    await extractSeasonal(ask, product, found)
    expect(requests[0]?.userContent).toMatch(/^상품명: 보드 게임\n카테고리: 완구\n핵심어: 보드 게임/)
  }
})

// Peaks 6 to 8 open the months 4 to 9, and 11 and 12 reach into January. An unknown type or a
// missing peak ends as year-round. Of the odd months only '7' survives, read as a number, and a
// relevance of 1.4 is cut to 1.
test.each([
  [
    { type: 'seasonal', peakMonths: [6, 7, 8], relevance: 0.5 },
    { activeMonths: [4, 5, 6, 7, 8, 9], relevance: 0.5 },
  ],
  [
    { type: 'event', peakMonths: [11, 12], relevance: 1.4 },
    { activeMonths: [1, 9, 10, 11, 12], relevance: 1 },
  ],
  [{ type: 'seasonal', peakMonths: [], relevance: 1 }, yearRound],
  [{ type: 'winter', peakMonths: [12, 1], relevance: 1 }, yearRound],
  [
    { type: 'seasonal', peakMonths: [0, 13, '7', 7.5, true], relevance: '0.8' },
    { peakMonths: [7], relevance: 0.8 },
  ],
  [
    { type: 'seasonal', peakMonths: [7] },
    { type: 'seasonal', relevance: 0 },
  ],
  ['year-round', yearRound],
])('the model answers %j', async (answer, seasonal) => {
  // Only the fields given in a row are compared.
  expect(await extractSeasonal(model(answer).ask, inCategory(), words)).toMatchObject({ seasonal })
})

test('the months around a peak go over the end of the year', () => {
  // 12 gives 10 to 1, 1 gives 11 to 2, and 2 gives 12 to 3. The union is in calendar order, not
  // from the start of the season.
  expect(computeActiveMonths([12, 1, 2])).toEqual([1, 2, 3, 10, 11, 12])
  expect(computeActiveMonths([1])).toEqual([1, 2, 11, 12])
})
