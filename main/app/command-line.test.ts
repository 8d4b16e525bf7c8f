import { mkdtempSync, openSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { ordinaryDataFolder } from './app-paths'
import { installedLine } from './command-line'
import { developmentLine } from './development/development-line'

const folder = mkdtempSync(join(tmpdir(), 'command-line-'))
afterAll(() => rmSync(folder, { recursive: true }))

const fileWith = (name: string, content: string | Uint8Array) => {
  writeFileSync(join(folder, name), content)
  return join(folder, name)
}
const standIns = {
  port: 4430,
  hosts: ['*.shop.example', 'api.example.com'],
  certificateHash: `${'A'.repeat(43)}=`,
  certificate: '-----BEGIN CERTIFICATE-----',
}

test('a release build hears one argument and starts with any', () => {
  const file = fileWith('release.json', JSON.stringify(standIns))
  const others = [`--stand-ins=${file}`, '--data-folder=/elsewhere', '--remote-control-fd=3', '-psn_0_1']
  expect(installedLine(others)).toEqual({ launchedAtLogin: false, asInstalled: true })
  expect(installedLine(['--launched-at-login']).launchedAtLogin).toBe(true)
})

test('a development run takes its folder, stand-ins, key and remote control', () => {
  const key = Uint8Array.from({ length: 32 }, (_, index) => index)
  const pipe = openSync(fileWith('key', key), 'r')
  const file = fileWith('stand-ins.json', JSON.stringify(standIns))
  const args = ['--data-folder=/data=1', `--stand-ins=${file}`, `--key-store-fd=${pipe}`, '--as-installed']
  expect(developmentLine([...args, '--remote-control-fd=3', '--launched-at-login'])).toEqual({
    launchedAtLogin: false,
    dataFolder: '/data=1',
    standIns,
    quickPace: true,
    madeUpForm: true,
    storeKey: key,
    asInstalled: true,
    remoteControlFd: 3,
  })
})

test('real marketplaces are asked at their own pace, and stand-ins where that is wanted', () => {
  const standInArgument = `--stand-ins=${fileWith('paced.json', JSON.stringify(standIns))}`
  const isQuick = (...args: string[]) => developmentLine(args).quickPace ?? false
  expect([isQuick(), isQuick(standInArgument), isQuick('--real-pace', standInArgument)]).toEqual([
    false,
    true,
    false,
  ])
})

test.each([
  ['a host that would end up as a rule of its own', { hosts: ['a.example, MAP * 10.0.0.1'] }],
  ['a port with an address', { port: '10.0.0.1:443' }],
  ['no certificate', { certificate: undefined }],
])('stand-ins are refused with %s', (_case, change) => {
  const file = fileWith('broken.json', JSON.stringify({ ...standIns, ...change }))
  expect(() => developmentLine([`--stand-ins=${file}`])).toThrow('does not describe stand-ins')
})

test('a development run refuses what it does not know, and half a key', () => {
  const pipe = openSync(fileWith('half', 'short'), 'r')
  for (const argument of [
    '--data-folder',
    '--datafolder=/x',
    '--remote-control-fd=1',
    `--key-store-fd=${pipe}`,
  ]) {
    expect(() => developmentLine([argument]), argument).toThrow()
  }
})

test.each([
  ['linux', undefined, '/home/mina/.config/kovela-app'],
  ['linux', '/config', '/config/kovela-app'],
  ['darwin', undefined, '/home/mina/Library/Application Support/kovela-app'],
] as const)('the data folder stands where %s keeps them', (platform, configuration, expected) => {
  vi.stubEnv('HOME', '/home/mina')
  vi.stubEnv('XDG_CONFIG_HOME', configuration)
  expect(ordinaryDataFolder(platform)).toBe(expected)
  vi.unstubAllEnvs()
})
