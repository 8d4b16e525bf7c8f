import { mkdir } from 'node:fs/promises'
import { beforeAll, expect, test } from 'vitest'
import type { Scene } from './scenes'
import { stage } from './test-stage'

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

/**
 * Checks the accessibility of these screens in both themes. `npm run pictures` runs the same and keeps the pictures.
 */
export function checkScenes(...scenes: readonly Scene[]) {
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
}
