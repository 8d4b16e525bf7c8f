import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { expect, test } from 'vitest'
import { seller } from '../stand-ins/seed'

const root = join(import.meta.dirname, '..')

const build = (project: string, ...options: string[]) =>
  execFileSync(process.execPath, ['tools/build.mjs', ...options], { cwd: project, stdio: 'pipe' })

test('a release build contains nothing that only development runs use', () => {
  const telltales = ['--stand-ins', '--key-store-fd', 'hidden.open', 'ignore-certificate', seller.password]
  const foundIn = (...options: string[]) => {
    const built = mkdtempSync(join(root, 'node_modules/.kovela-build-'))
    try {
      build(root, `--to=${relative(root, built)}`, ...options)
      const files = readdirSync(built, { recursive: true, encoding: 'utf8' })
      const texts = files.filter((name) => /\.(js|map)$/.test(name))
      const all = texts.map((name) => readFileSync(join(built, name), 'utf8')).join('\n')
      return telltales.filter((telltale) => all.includes(telltale))
    } finally {
      rmSync(built, { recursive: true, force: true })
    }
  }
  expect(foundIn('--release')).toEqual([])
  expect(foundIn()).toEqual(telltales)
})

test('a build never deletes files of the project', () => {
  const project = mkdtempSync(join(tmpdir(), 'kovela-build-'))
  cpSync(join(root, 'tools'), join(project, 'tools'), { recursive: true })
  symlinkSync(join(root, 'node_modules'), join(project, 'node_modules'))
  // Only tools/ was copied, so every build fails; it must not have deleted anything before.
  for (const to of ['', '.', 'tools']) {
    expect(() => build(project, `--to=${to}`)).toThrow()
    expect(existsSync(join(project, 'tools/build.mjs')), `--to=${to}`).toBe(true)
  }
  rmSync(project, { recursive: true, force: true })
})
