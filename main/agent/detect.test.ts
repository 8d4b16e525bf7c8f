import { expect, test, vi } from 'vitest'
import type { ProgramResult, WantedProgram } from '../../platform/shell'
import { AgentDetection } from './detect'

const said = (output: string, code = 0): ProgramResult => ({ output, code, errors: '' })
const hung: ProgramResult = { output: '2.1.4', errors: '' }

function detection(
  answers: Record<string, ProgramResult>,
  find = async (wanted: readonly WantedProgram[]) =>
    wanted.map(({ name }) => `/bin/${name}` as string | undefined),
) {
  const run = vi.fn(
    async (program: string, given: readonly string[]) =>
      answers[`${program.slice(5)} ${given[0]}`] ?? said('', 1),
  )
  const found = vi.fn(find)
  const agents = new AgentDetection({
    programs: { find: found, run },
    platform: 'linux',
    home: '/home/a',
    environment: {},
  })
  return { agents, find: found, run }
}

test.each<[string, Record<string, ProgramResult>, object, object]>([
  [
    'both work',
    {
      'claude --version': said('2.1.4 (Claude Code)\n'),
      'claude auth': said('{"loggedIn":true}'),
      'codex --version': said('codex-cli 0.146.0'),
      'codex login': said('Logged in'),
    },
    { version: '2.1.4', loggedIn: true, path: '/bin/claude' },
    { version: '0.146.0', loggedIn: true },
  ],
  [
    'nobody is logged in',
    { 'claude auth': said('{"loggedIn":"yes"}'), 'codex login': said('Logged in', 1) },
    { loggedIn: false, message: expect.stringContaining('claude를 한 번 실행해') },
    { loggedIn: false, message: expect.stringContaining('codex login') },
  ],
  [
    'they hang',
    {
      'claude --version': hung,
      'claude auth': hung,
      'codex login': hung,
    },
    { loggedIn: false },
    { loggedIn: false },
  ],
])('finds the agents: %s', async (_case, answers, claude, codex) => {
  const [first, second] = await detection(answers).agents.detectAgents()
  expect(first).toMatchObject({ id: 'claude', installed: true, ...claude })
  expect(second).toMatchObject({ id: 'codex', installed: true, ...codex })
  if (!('version' in claude)) expect(first).not.toHaveProperty('version')
})

test('looks where installers put them, on each system', async () => {
  const { agents, find } = detection({}, async () => [undefined, undefined])
  expect(await agents.detectAgents()).toEqual([
    { id: 'claude', label: 'Claude Code', installed: false },
    { id: 'codex', label: 'Codex', installed: false },
  ])
  expect(find.mock.calls[0]?.[0][0]?.places).toContain('/home/a/.local/bin/claude')
  const onWindows = vi.fn(async () => [undefined, undefined])
  const home = String.raw`C:\Users\홍길동`
  await new AgentDetection({
    programs: { find: onWindows, run: async () => said('') },
    platform: 'win32',
    home,
    environment: { APPDATA: String.raw`D:\Roaming` },
  }).detectAgents()
  expect(onWindows).toHaveBeenCalledWith([
    expect.objectContaining({
      places: [
        String.raw`${home}\.local\bin\claude.exe`,
        String.raw`${home}\AppData\Local\Microsoft\WinGet\Links\claude.exe`,
        String.raw`D:\Roaming\npm\claude.cmd`,
      ],
    }),
    expect.anything(),
  ])
})

test('only the newest of several detections is remembered', async () => {
  const ends: ((paths: (string | undefined)[]) => void)[] = []
  const { agents, find } = detection({}, () => new Promise((resolve) => void ends.push(resolve)))
  const [first, joined, anew] = [agents.detectAgents(), agents.detectAgents(), agents.detectAgents(true)]
  expect(find).toHaveBeenCalledTimes(2)
  ends[1]?.(['/bin/claude', undefined])
  expect((await anew)[0]?.installed).toBe(true)
  ends[0]?.([undefined, undefined])
  expect([(await first)[0]?.installed, (await joined)[0]?.installed]).toEqual([false, false])
  expect((await agents.detectAgents())[0]?.installed).toBe(true)
  expect(find).toHaveBeenCalledTimes(2)
})
