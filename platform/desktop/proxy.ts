/*
 * Looks for a proxy in the environment first, then in the settings of Windows, macOS or GNOME.
 * `proxy` runs the system's own tool and passes its text to the matching parser. A tool that fails
 * without output leaves the parser nothing to match, so the result is undefined.
 */
import type { DesktopPrograms } from './programs/programs'
import { windowsProgram } from './programs/windows-command'

const SETTINGS_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings'

/** The proxy that the system's settings name for secure addresses, or the address of the script that chooses one. */
export async function proxy(
  programs: Pick<DesktopPrograms, 'run' | 'installed'>,
): Promise<string | undefined> {
  const { https_proxy: lower, HTTPS_PROXY: upper } = process.env
  const named = lower || upper
  if (named) return withoutPassword(named)
  if (process.platform === 'win32') {
    const { output } = await programs.run(windowsProgram('System32\\reg.exe'), ['query', SETTINGS_KEY])
    return proxyInRegistry(output)
  }
  if (process.platform === 'darwin') {
    return proxyOnMac((await programs.run('/usr/sbin/scutil', ['--proxy'])).output)
  }
  const gsettings = programs.installed('gsettings')
  if (gsettings === undefined) return undefined
  const { output } = await programs.run(gsettings, ['list-recursively', 'org.gnome.system.proxy'])
  return proxyInGnome(output)
}

export function proxyInRegistry(text: string): string | undefined {
  const value = (name: string) => new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(\\S+)`, 'm').exec(text)?.[1]
  // The registry prints `0x1`, which `Number` reads as 1.
  const server = Number(value('ProxyEnable')) === 1 ? value('ProxyServer') : undefined
  // One for all, or one for each protocol: `http=one:80;https=other:443`.
  const own = server?.includes('=') ? /(?:^|;)https=([^;]+)/.exec(server)?.[1] : server
  // With `http=other:80;https=proxy:8080` this gives `proxy:8080`. A list without an `https`
  // entry, or a proxy that is switched off, leads to the script's address.
  return own ?? value('AutoConfigURL')
}

export function proxyOnMac(text: string): string | undefined {
  const value = (name: string) => new RegExp(`^\\s*${name} : (\\S+)`, 'm').exec(text)?.[1]
  // A missing port is dropped together with its colon.
  if (value('HTTPSEnable') === '1') return [value('HTTPSProxy'), value('HTTPSPort')].filter(Boolean).join(':')
  return value('ProxyAutoConfigEnable') === '1' ? value('ProxyAutoConfigURLString') : undefined
}

export function proxyInGnome(text: string): string | undefined {
  // Texts stand in quotes and the port doesn't, so the quote is optional. An empty text `''`
  // doesn't match and gives undefined.
  const value = (name: string) =>
    new RegExp(`^org\\.gnome\\.system\\.proxy${name} '?([^'\\n]+)`, 'm').exec(text)?.[1]
  if (value(' mode') === 'auto') return value(' autoconfig-url')
  const host = value(' mode') === 'manual' ? value('\\.https host') : undefined
  return host && `${host}:${value('\\.https port')}`
}

/** Proxies may ask for a login, which stands in their address. */
function withoutPassword(address: string): string {
  // Cuts the scheme, the login up to the `@` and one closing slash, which leaves a form like
  // `proxy:8080`.
  return address.replace(/^(\w+:\/\/)?([^/]*@)?/, '').replace(/\/$/, '')
}
