import { mkdir } from 'node:fs/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { attentionScenes } from './testing/attention-scenes'
import { frameScenes } from './testing/frame-scenes'
import { orderScenes } from './testing/order-scenes'
import { openStage, type Stage } from './testing/stage'
import { storeScenes } from './testing/store-scenes'

/*
 * Checks the accessibility of every screen in both themes. `npm run pictures` runs the same and keeps the pictures.
 */
const scenes = [...frameScenes, ...orderScenes, ...storeScenes, ...attentionScenes]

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

let stage: Stage
beforeAll(async () => {
  stage = await openStage()
  if (folder) await mkdir(folder, { recursive: true })
})
afterAll(() => stage.close())

for (const { name, options, go } of scenes) {
  test.concurrent.each(looks)(`${name}, $theme, $width`, async ({ theme, width }) => {
    const screen = await stage.open({ ...options?.(), theme, width })
    await go?.(screen)
    if (folder) await screen.picture(`${folder}/${name}-${theme}-${width}.png`)
    expect(await screen.barriers()).toBe('')
    expect(await screen.outOfReach()).toBe('')
    // The page itself must not scroll: focusing a control could move the top bar out of view.
    expect(await screen.page.evaluate('document.body.scrollHeight - innerHeight')).toBe(0)
    expect(screen.faults).toEqual([])
    await screen.close()
  })
}
