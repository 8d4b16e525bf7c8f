import fs, { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { expect } from 'vitest'
import { HOUR, MINUTE, SECOND } from '../../shared/base/time'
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
  world.time.after(30 * SECOND, () => damage(computer.dataFolder, /^tasks-.*json$/))
  await restart()
  for (const end of ends) end()
  await pass(3 * HOUR)
  expect(look(soldOut)?.state).not.toBe('on sale')
})

scene(
  'a seller hears of it when a power cut has damaged what the computer knows of its logins',
  async (day) => {
    const { restart, pass, told, secondComputer } = day
    const other = await secondComputer()
    await pass(10 * MINUTE)
    for (const desk of [day, other]) {
      desk.computer.isAlone = true
      desk.computer.kill()
      damage(desk.computer.dataFolder, /-sessions-.*json$/)
    }
    // It has never done the automatic work, so nobody misses its logins.
    await other.restart()
    await pass(HOUR)
    const asked = (lines: string[]) => lines.filter((text) => text.includes('로그인된 스토어가 없습니다'))
    expect(asked(await other.told())).toEqual([])
    await restart()
    await pass(HOUR)
    expect(asked(await told())).toHaveLength(1)
  },
)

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

/** What a power cut leaves of files that were not flushed. */
function damage(folder: string, which: RegExp) {
  for (const name of readdirSync(folder).filter((one) => which.test(one))) {
    const file = join(folder, name)
    writeFileSync(file, Buffer.alloc(readFileSync(file).length))
  }
}
