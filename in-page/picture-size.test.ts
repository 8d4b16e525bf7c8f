import { expect, test } from 'vitest'
import { pixelsIn } from './picture-size'

test.each([
  ['PNG', '89504e470d0a1a0a0000000d49484452000186a0000186a0', 10_000_000_000],
  ['GIF', '474946383961d00720030000', 2000 * 800],
  ['JPEG', 'ffd8ffe000044a46ffffc0000b08032007d001011100', 2000 * 800],
  ['WebP, lossy', '52494646000000005745425056503820000000000000009d012ad0072003', 2000 * 800],
  ['WebP, lossless', '5249464600000000574542505650384c000000002fcfc7c700', 2000 * 800],
  ['WebP, extended', '524946460000000057454250565038580a00000000000000cf07001f0300', 2000 * 800],
  ['a GIF that ends at once', '474946383961', 0],
  ['something else', '3c737667', 0],
])('%s', (_, head, pixels) => {
  expect(pixelsIn(Buffer.from(head, 'hex'))).toBe(pixels)
})
