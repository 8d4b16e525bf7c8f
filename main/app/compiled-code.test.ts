import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { dropOldCode } from './compiled-code'

test('an update leaves no compiled code of earlier versions behind', () => {
  const folder = mkdtempSync(join(tmpdir(), 'kovela-compiled-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  dropOldCode(folder, '2.0.0')
  for (const name of ['1.9.0', '2.0.0']) {
    mkdirSync(join(folder, 'compiled', name), { recursive: true })
    writeFileSync(join(folder, 'compiled', name, 'code'), '')
  }
  dropOldCode(folder, '2.0.0')
  expect(readdirSync(folder, { recursive: true })).toEqual([
    'compiled',
    join('compiled', '2.0.0'),
    join('compiled', '2.0.0', 'code'),
  ])
})
