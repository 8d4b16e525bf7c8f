import fs, { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { expect } from 'vitest'
import { HOUR, SECOND } from '../../shared/base/time'
import { marketAreas as markets } from '../../shared/market/marketplace'
import { scene } from './scene'

scene('what is sold out goes off sale although a power cut has damaged the list of to-dos', async (day) => {
  const { shop, supplier, pass, restart, world, computer } = day
  const { product, order, look } = shop('toss')
  const soldOut = product()
  order(soldOut)
  const ends = world.toss.sites.map((site) => site.fail('* /*', { status: 503 }))
  supplier.sellsOut(soldOut)
  await pass(HOUR / 2)
  expect(look(soldOut)?.state).toBe('on sale')
  world.time.after(30 * SECOND, () => {
    const files = readdirSync(computer.dataFolder).filter((name) => /^tasks-.*json$/.test(name))
    for (const name of files) {
      const file = join(computer.dataFolder, name)
      writeFileSync(file, Buffer.alloc(readFileSync(file).length))
    }
  })
  await restart()
  for (const end of ends) end()
  await pass(3 * HOUR)
  expect(look(soldOut)?.state).not.toBe('on sale')
})

scene(
  'a seller whose disk is full hears why nothing is done, and everything follows once there is room',
  async ({ shop, buyer, supplier, computer, collect, pass, told }) => {
    const lists = markets.map((market) => [shop(market).order(), shop(market).order()] as const)
    await collect()
    const free = fillDisk(computer.dataFolder)
    try {
      for (const [sent, cancelled] of lists) {
        supplier.sends(sent)
        buyer.cancels(cancelled)
      }
      const later = markets.map((market) => shop(market).order())
      await pass(HOUR)
      expect(later.flatMap(supplier.boughtFor)).toEqual([])
      const why = (await told()).filter((text) => text.startsWith('자동 처리가 멈춰 있습니다'))
      expect(why).toEqual([expect.stringContaining('디스크의 남은 공간을 확인하세요')])
      free()
      await pass(2 * HOUR)
      expect(later.map((order) => supplier.boughtFor(order).length)).toEqual([1, 1, 1])
      expect(lists.map(([sent]) => sent.status)).toEqual(markets.map(() => 'DELIVERING'))
      expect(lists.flatMap(([, cancelled]) => supplier.boughtFor(cancelled))).toEqual([])
    } finally {
      free()
    }
  },
)

/** Until the returned function is called, nothing new can be written to this folder. */
function fillDisk(folder: string) {
  const { openSync } = fs
  const use = (open: typeof openSync) => {
    fs.openSync = open
    // The application imports it by name.
    syncBuiltinESMExports()
  }
  use((path, flags, mode) => {
    if (flags !== 'r' && String(path).startsWith(folder)) {
      throw Object.assign(new Error('No space left on the device'), { code: 'ENOSPC' })
    }
    return openSync(path, flags, mode)
  })
  return () => use(openSync)
}
