/*
 * Checks the two steps towards a thumbnail: finding where a border ends, on tiny pictures drawn
 * with signs, and placing a part on the square, with sizes alone.
 */
import { expect, test } from 'vitest'
import { thumbnailLayout, withoutBorder } from './thumbnail-layout'

/**
 * The first two shades differ by 6 at most, within the tolerance of 10, so a dot counts as border.
 * The last is dark but transparent, so it is read as white.
 */
const SHADES: Record<string, readonly number[]> = {
  ' ': [250, 250, 250, 255],
  '.': [244, 250, 255, 255],
  '#': [10, 20, 30, 255],
  o: [10, 20, 30, 0],
}
const areaIn = (...rows: string[]) => {
  const pixels = rows.flatMap((row) => [...row.match(/./g)!].flatMap((sign) => SHADES[sign]!))
  const { x, y, width, height } = withoutBorder(new Uint8ClampedArray(pixels), rows[0]!.length, rows.length)
  return [x, y, width, height]
}

test.each([
  ['a border', ['    . ', ' .##  ', '  ##o ', '  .   '], [2, 1, 2, 2]],
  ['nothing around it', ['oooo', 'o##o', 'oooo'], [1, 1, 2, 1]],
  ['nothing else', ['   ', ' . '], [0, 0, 3, 2]],
  ['a photograph', ['#   ', '    '], [0, 0, 4, 2]],
])('a picture with %s', (_, rows, expected) => {
  expect(areaIn(...rows)).toEqual(expected)
})

const whole = { x: 0, y: 0, width: 1000, height: 1000 }

// Ratios of 0.8 and 1.25 are the limits themselves and still fill the square. With a cut, 500 ×
// 0.85 leaves a side of 425, and (500 − 425) / 2 gives the x of 37.5.
test.each([
  [[800, 1000], false, { fills: true, from: { x: 0, y: 100, width: 800, height: 800 }, to: whole }],
  [[1250, 1000], false, { fills: true, from: { x: 125, y: 0, width: 1000, height: 1000 }, to: whole }],
  [
    [500, 1000],
    false,
    { fills: false, from: { x: 0, y: 0, width: 500, height: 1000 }, to: { ...whole, x: 250, width: 500 } },
  ],
  [[500, 1000], true, { fills: true, from: { x: 37.5, y: 287.5, width: 425, height: 425 }, to: whole }],
] as const)('a picture of %j, cut: %s', ([width, height], cut, expected) => {
  expect(thumbnailLayout({ x: 0, y: 0, width, height }, cut)).toEqual(expected)
})
