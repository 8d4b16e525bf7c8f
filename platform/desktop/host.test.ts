import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { Host } from './host'

test('the host shows the icon, tells what was clicked, hands out the key, and ends us with itself', async () => {
  const [input, output] = [new PassThrough(), new PassThrough()]
  const host = new Host('C:\\kovela.exe', { input, output })
  const heard: string[] = []
  const note = (what: string) => () => void heard.push(what)
  host.listen({
    quit: note('quit'),
    giveWay: note('give way'),
    shutdown: note('shutdown'),
    suspend: note('suspend'),
    resume: note('resume'),
  })
  const tray = host.create({
    icon: '',
    tooltip: '코벨라',
    menu: [{ label: '열기\t지금', click: note('open') }, 'separator', { label: '종료', click: note('end') }],
    onClick: note('click'),
  })
  tray.setTooltip('코벨라 · 할 일 2건')
  const key = host.key()
  host.keepAwake(true)
  const idle = host.idleSeconds()
  expect(output.read().toString()).toBe(
    'host\tmenu\t열기 지금\t\t종료\nhost\ttray\t코벨라\nhost\ttray\t코벨라 · 할 일 2건\nhost\tkey\nhost\tawake\t1\nhost\tidle\n',
  )
  // Windows ends lines in its own way, and a line may arrive in parts.
  for (const part of [
    'clic',
    'k\r\nmenu\t2\nmenu\t1\nmenu\t9\nsus',
    'pend\nresume\nshutdown\ngive way\nkey\tAQID\nidle\t61500\n',
  ])
    input.write(part)
  expect(await key).toEqual(Buffer.from([1, 2, 3]))
  expect(await idle).toBe(61.5)
  expect(heard).toEqual(['click', 'end', 'suspend', 'resume', 'shutdown', 'give way'])
  const unanswered = host.idleSeconds()
  input.end()
  expect(await unanswered).toBeUndefined()
  await expect.poll(() => heard.at(-1)).toBe('quit')
})
