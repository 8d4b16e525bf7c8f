/*
 * Feeds sample output of each system's settings tool to its parser and compares the proxy found,
 * without running any tool.
 */
import { expect, test } from 'vitest'
import { proxyInGnome, proxyInRegistry, proxyOnMac } from './proxy'

const registry = (on: number, server: string, more = '') =>
  `\r\nHKEY_CURRENT_USER\\Software\r\n    ProxyEnable    REG_DWORD    0x${on}\r\n    ProxyServer    REG_SZ    ${server}\r\n${more}`
const script = '    AutoConfigURL    REG_SZ    http://wpad/proxy.pac\r\n'
/**
 * The script's address and a plain `http` host are listed in every mode, so the parser must go by
 * the mode and pick the `https` host.
 */
const gnome = (mode: string) =>
  `org.gnome.system.proxy autoconfig-url 'http://wpad/'\norg.gnome.system.proxy mode '${mode}'\n` +
  `org.gnome.system.proxy.http host 'other'\norg.gnome.system.proxy.https host 'proxy'\norg.gnome.system.proxy.https port 8080\n`
/**
 * `HTTPEnable` stays 1, so `mac(0)` shows that a proxy for plain addresses alone doesn't count.
 */
const mac = (on: number) =>
  `<dictionary> {\n  HTTPEnable : 1\n  HTTPSEnable : ${on}\n  HTTPSPort : 8080\n  HTTPSProxy : proxy\n}`

test.each([
  [proxyInRegistry, registry(1, 'proxy:8080'), 'proxy:8080'],
  [proxyInRegistry, registry(1, 'http=other:80;https=proxy:8080'), 'proxy:8080'],
  [proxyInRegistry, registry(0, 'proxy:8080'), undefined],
  [proxyInRegistry, registry(0, 'proxy:8080', script), 'http://wpad/proxy.pac'],
  [proxyOnMac, mac(1), 'proxy:8080'],
  [proxyOnMac, mac(0), undefined],
  [proxyInGnome, gnome('manual'), 'proxy:8080'],
  [proxyInGnome, gnome('auto'), 'http://wpad/'],
  [proxyInGnome, gnome('none'), undefined],
])('%o finds the proxy that is in use', (find, settings, expected) => {
  expect(find(settings)).toBe(expected)
})
