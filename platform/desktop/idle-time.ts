import type { DesktopPrograms } from './programs/programs'

/** Seconds since the last key press or mouse move; undefined where the system does not tell. */
export async function idleSeconds(programs: DesktopPrograms): Promise<number | undefined> {
  if (process.platform === 'win32') {
    return milliseconds((await programs.powerShell(WINDOWS_IDLE)).output.match(/\d+/)?.[0])
  }
  if (process.platform === 'darwin') {
    const { output } = await programs.run('/usr/sbin/ioreg', ['-c', 'IOHIDSystem', '-d', '4'])
    const nanoseconds = output.match(/"HIDIdleTime" = (\d+)/)?.[1]
    return nanoseconds === undefined ? undefined : Number(nanoseconds) / 1e9
  }
  const xprintidle = process.env['DISPLAY'] ? programs.installed('xprintidle') : undefined
  if (xprintidle) return milliseconds((await programs.run(xprintidle, [])).output.match(/\d+/)?.[0])
  const gdbus = process.env['DBUS_SESSION_BUS_ADDRESS'] ? programs.installed('gdbus') : undefined
  if (!gdbus) return undefined
  const monitor = 'org.gnome.Mutter.IdleMonitor'
  const target = ['--dest', monitor, '--object-path', '/org/gnome/Mutter/IdleMonitor/Core']
  const call = ['call', '--session', ...target, '--method', `${monitor}.GetIdletime`]
  const { output } = await programs.run(gdbus, call)
  return milliseconds(output.match(/uint64 (\d+)/)?.[1])
}

const milliseconds = (text: string | undefined) => (text === undefined ? undefined : Number(text) / 1000)

const WINDOWS_IDLE = `
Add-Type -Namespace Desktop -Name Input -MemberDefinition @'
[StructLayout(LayoutKind.Sequential)] public struct LastInput { public uint size; public uint time; }
[DllImport("user32.dll")] static extern bool GetLastInputInfo(ref LastInput input);
public static uint Idle() {
  LastInput input = new LastInput(); input.size = 8;
  if (!GetLastInputInfo(ref input)) throw new Exception();
  return unchecked((uint)Environment.TickCount - input.time);
}
'@
[Desktop.Input]::Idle()
`
