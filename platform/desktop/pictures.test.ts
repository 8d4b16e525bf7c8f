import { afterAll, beforeAll, expect, test } from 'vitest'
import { testBrowser } from '../chromium/test-browser'
import { encodeJpeg, pictureSize } from './pictures'
import { ServicePage } from './service-page'

let browser: Awaited<ReturnType<typeof testBrowser>>
let page: ServicePage
beforeAll(async () => {
  browser = await testBrowser()
  page = new ServicePage({ browser: browser.browser, dataFolder: browser.folder })
})
afterAll(() => browser.close())

/** A picture of noise, which compresses badly. */
async function drawn(width: number, height: number, type: string) {
  const held = await page.hold()
  const base64 = await held.evaluate(`(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: ${width}, height: ${height} })
    const paper = canvas.getContext('2d')
    const dots = paper.createImageData(${width}, ${height})
    for (let at = 0; at < dots.data.length; at++) dots.data[at] = at % 4 === 3 ? 255 : Math.random() * 256
    paper.putImageData(dots, 0, 0)
    return canvas.toDataURL('${type}').split(',')[1]
  })()`)
  page.release()
  return Buffer.from(String(base64), 'base64')
}

test('a picture becomes a JPEG that is narrow and small enough, or says why not', async () => {
  const limits = { maxWidth: 400, maxBytes: 60_000 }
  for (const [width, type, expected] of [
    [800, 'image/png', { width: 400, height: 150 }],
    [200, 'image/jpeg', { width: 200, height: 300 }],
  ] as const) {
    const picture = await drawn(width, 300, type)
    expect(pictureSize(picture)).toEqual({ width, height: 300 })
    const { jpeg = new Uint8Array() } = await encodeJpeg(page, picture, limits)
    expect([pictureSize(jpeg), jpeg.length < 60_000]).toEqual([expected, true])
  }
  const picture = await drawn(800, 300, 'image/png')
  expect(await encodeJpeg(page, picture, { maxWidth: 400, maxBytes: 500 })).toEqual({ failure: 'too-large' })
  const broken = Buffer.concat([picture.subarray(0, 60), Buffer.alloc(10)])
  expect(await encodeJpeg(page, broken, limits)).toEqual({ failure: 'unreadable' })
  expect(await encodeJpeg(page, Buffer.from('GIF89a'), limits)).toEqual({ failure: 'unreadable' })
  // A header that promises a picture of many gigabytes.
  const bomb = Buffer.from(picture)
  bomb.writeUInt32BE(100_000, 16)
  bomb.writeUInt32BE(100_000, 20)
  expect(await encodeJpeg(page, bomb, limits)).toEqual({ failure: 'too-large' })
})
