import { mkdir } from 'node:fs/promises'
import { beforeAll, expect, test } from 'vitest'
import type { Picture } from './pictures'
import { stage } from '../test-stage'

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
export function checkPictures(...pictures: readonly Picture[]) {
  beforeAll(async () => {
    if (folder) await mkdir(folder, { recursive: true })
  })
  for (const { name, options, go } of pictures) {
    test.concurrent(name, async (context) => {
      const screen = await stage.open({ ...options?.(), ...looks[0] }, context)
      await go?.(screen)
      for (const look of looks) {
        const shown = `${name}-${look.theme}-${look.width}`
        await screen.wear(look)
        if (folder) await screen.picture(`${folder}/${shown}.png`)
        expect(await screen.barriers(), shown).toBe('')
        expect(await screen.outOfReach(), shown).toBe('')
        // The page itself must not scroll: focusing a control could move the top bar out of view.
        expect(await screen.page.evaluate('document.body.scrollHeight - innerHeight'), shown).toBe(0)
      }
      expect(screen.faults).toEqual([])
    })
  }
}
