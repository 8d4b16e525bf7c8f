/*
 * Runs real programs, such as small shell scripts in a temporary folder, through one shared
 * `DesktopPrograms` and checks their results, their lines and what is left running. The tests
 * about killing let a script print the number of its background `sleep`, and `isRunning` then
 * looks that number up in `/proc`, so they run on Linux alone.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildSync } from 'esbuild'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { until } from '../../../tools/until'
import { DesktopPrograms } from './programs'

const folder = mkdtempSync(join(tmpdir(), 'programs-'))
const programs = new DesktopPrograms()
const shell = (script: string) => ['-c', script]
afterEach(() => vi.unstubAllEnvs())
afterAll(() => rmSync(folder, { recursive: true }))

function program(name: string, script = '') {
  const file = join(folder, name)
  mkdirSync(join(file, '..'), { recursive: true })
  writeFileSync(file, `#!/bin/sh\n${script}\n`, { mode: 0o700 })
  return file
}

/** A process whose parent has ended may stay in the list after its own end. */
function isRunning(id: string | undefined) {
  // The state follows the name in brackets, so `) Z ` marks a process that has ended but is still
  // listed. A missing entry throws and counts as ended.
  try {
    return !readFileSync(`/proc/${id}/stat`, 'utf8').includes(') Z ')
  } catch {
    return false
  }
}

/** Neither this program nor its child hears a request to end; the child keeps the output open. */
const STUBBORN = `trap '' TERM; sleep 60 & echo $!; wait`

test.skipIf(process.platform === 'win32')('says how a program has ended and what it wrote', async () => {
  // A line takes 15 bytes in UTF-8, so 300,000 bytes go in and come out, more than a pipe usually
  // holds at once.
  const input = '한글 "$HOME"\n'.repeat(20_000)
  expect(await programs.run('/bin/cat', [], { input })).toEqual({ code: 0, output: input, errors: '' })
  // With an empty search path the tool can find `beside` through `ownFolderFirst` alone; `pwd` and
  // `echo` are built into the shell.
  vi.stubEnv('PATH', '')
  const tool = program('tools/tool', 'beside "$1"; pwd; echo "$WORD" >&2; exit 3')
  program('tools/beside', 'echo "beside: $1"')
  const environment = { WORD: 'so' }
  const result = await programs.run(tool, ['a b'], { environment, folder: '/', ownFolderFirst: true })
  expect(result).toEqual({ code: 3, output: 'beside: a b\n/\n', errors: 'so\n' })
  expect(await programs.run('/bin/sh', shell('kill -9 $$'))).toMatchObject({ signal: 'SIGKILL' })
  // Node refuses a text with a zero character by throwing at once, but reports a missing file
  // later. Both must become a `failure`.
  for (const wrong of [join(folder, 'nowhere'), 'zero\0']) {
    const { failure, code } = await programs.run(wrong, [])
    expect([failure, code]).toEqual([expect.any(Error), undefined])
  }
})

test.skipIf(process.platform === 'win32')('hands on each line of a program as it comes', async () => {
  const lines: string[] = []
  // Writes the three bytes of the character, octal 353, 221 and 230, with pauses between them, so
  // that it arrives in pieces.
  const cut = [...Buffer.from('둘')].map((byte) => `printf '\\${byte.toString(8)}'; sleep 0.05`).join('; ')
  const started = programs.start('/bin/sh', shell(`read word; echo "$word"; ${cut}; printf ' \\n\\n셋'`), {
    input: '하나\n',
    onLine: (line) => lines.push(line),
  })
  // The pauses still hold back the rest, so the first line must have been handed on before the
  // end.
  await expect.poll(() => lines).toEqual(['하나'])
  expect(await started.ended).toMatchObject({ code: 0 })
  expect(lines).toEqual(['하나', '둘 ', '', '셋'])
})

test
  .runIf(process.platform === 'linux')
  .concurrent('kills what does not end when it is asked to, with its children', async () => {
    const lines: string[] = []
    const started = programs.start('/bin/sh', shell(STUBBORN), { onLine: (line) => lines.push(line) })
    // The script sets its trap before it prints, so after this line the request to end is surely
    // ignored.
    await until(() => lines[0])
    started.end()
    expect(await started.ended).toEqual({ signal: 'SIGKILL', errors: '' })
    await until(() => !isRunning(lines[0]))
  })

test
  .runIf(process.platform === 'linux')
  .concurrent('waits for no program beyond its limit, and not for what it leaves running', async () => {
    let limitMs = 300
    const runLate = () => programs.run('/bin/sh', shell(STUBBORN), { limitMs })
    let late = await runLate()
    // On a busy machine the limit may come before the program has begun.
    for (; late.output === ''; limitMs *= 2) late = await runLate()
    // There is neither a code nor a signal, because the result comes before the program has ended.
    expect(late).toEqual({ output: expect.stringMatching(/^\d+\n$/), errors: '' })
    // It has still to be killed.
    expect(isRunning(late.output.trim())).toBe(true)
    // The shell ends at once, but its `sleep` still holds the output open. Waiting for that to
    // close would take a minute.
    const left = await programs.run('/bin/sh', shell('sleep 60 & echo $!'), { limitMs: 60_000 })
    expect(left.code).toBe(0)
    expect(isRunning(left.output.trim())).toBe(true)
    process.kill(Number(left.output))
    await until(() => !isRunning(late.output.trim()))
  })

test.runIf(process.platform === 'linux')('no program outlives the application', async () => {
  const application = join(folder, 'application.mjs')
  buildSync({
    stdin: {
      resolveDir: import.meta.dirname,
      contents: `
        import { DesktopPrograms } from './programs.ts'
        const onLine = (line) => { console.log(line); process.exit() }
        new DesktopPrograms().start('/bin/sh', ['-c', ${JSON.stringify(STUBBORN)}], { onLine })
        setTimeout(() => {}, 60_000)`,
    },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: application,
  })
  // The application exits at the first line it gets, which is the number of the `sleep`, so the
  // exit handler has to kill both processes.
  const { output } = await programs.run(process.execPath, [application], { limitMs: 60_000 })
  expect(output).toMatch(/^\d+\n$/)
  await until(() => !isRunning(output.trim()))
})

test.skipIf(process.platform === 'win32')(
  'finds programs where the terminal of the person does',
  async () => {
    const known = program('of the shell/one')
    const other = program('elsewhere/two')
    writeFileSync(join(folder, 'no-program'), '')
    // `one` has a place as well, to show that the shell's answer wins. For `two`, a folder, a file
    // that can't be executed and a missing file must be passed over.
    const wanted = [
      { name: 'one', places: [other] },
      { name: 'two', places: [folder, join(folder, 'no-program'), join(folder, 'nowhere'), other] },
      { name: 'three', places: [] },
    ]
    const script = `
    echo 'Welcome to /bin/sh'; echo /etc/one; echo ' ${known}'
    [ "$*" = '-ilc command -v one; command -v two; command -v three' ]`
    vi.stubEnv('SHELL', program('shell', script))
    expect(await programs.find(wanted)).toEqual([known, other, undefined])
    // A shell that can't be started gives an empty output, so the places decide.
    vi.stubEnv('SHELL', join(folder, 'nowhere'))
    expect(await programs.find(wanted)).toEqual([other, other, undefined])
  },
)
