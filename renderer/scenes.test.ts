import { mkdir } from 'node:fs/promises'
import { beforeAll, expect, test } from 'vitest'
import { actionScenes } from './testing/action-scenes'
import { attentionScenes } from './testing/attention-scenes'
import { frameScenes } from './testing/frame-scenes'
import { inquiryScenes } from './testing/inquiry-scenes'
import { orderScenes } from './testing/order-scenes'
import { productScenes } from './testing/product-scenes'
import { supportScenes } from './testing/support-scenes'
import { storeScenes } from './testing/store-scenes'
import { stage } from './testing/test-stage'

/*
 * Checks the accessibility of every screen in both themes. `npm run pictures` runs the same and keeps the pictures.
 */
const scenes = [
  ...frameScenes,
  ...orderScenes,
  ...actionScenes,
  ...inquiryScenes,
  ...productScenes,
  ...storeScenes,
  ...attentionScenes,
  ...supportScenes,
]

const folder = process.env.KOVELA_PICTURES
const looks = [
  { theme: 'light', width: 1440 },
  { theme: 'dark', width: 1180 },
  ...(folder
    ? ([
        { theme: 'light', width: 1180 },
        { theme: 'dark', width: 1440 },
      ] as const)
    : []),
] as const

beforeAll(async () => {
  if (folder) await mkdir(folder, { recursive: true })
})

for (const { name, options, go } of scenes) {
  test.concurrent.for(looks)(`${name}, $theme, $width`, async ({ theme, width }, context) => {
    const screen = await stage.open({ ...options?.(), theme, width }, context)
    await go?.(screen)
    if (folder) await screen.picture(`${folder}/${name}-${theme}-${width}.png`)
    expect(await screen.barriers()).toBe('')
    expect(await screen.outOfReach()).toBe('')
    // The page itself must not scroll: focusing a control could move the top bar out of view.
    expect(await screen.page.evaluate('document.body.scrollHeight - innerHeight')).toBe(0)
    expect(screen.faults).toEqual([])
  })
}
