import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect } from 'vitest'
import { HOUR, SECOND } from '../../shared/base/time'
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
