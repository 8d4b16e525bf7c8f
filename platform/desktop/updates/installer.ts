import { dirname, join } from 'node:path'

/** `at-quit`: the person quits, and finds the new version at the next start. The others start it again at once. */
export type InstallForm = 'at-quit' | 'attended' | 'silent'

interface ReadyPackage {
  path: string
  /** What the release feed says of it, with the signature. */
  feed: string
  form: InstallForm
  /** The process that has to end first. */
  pid: number
}

/** How a package is installed once our process has ended. */
export interface Installer {
  /** False where a person has to type a password first. */
  readonly unattended: boolean
  /** What to start as the very last thing: it waits for the end of the process. */
  command(ready: ReadyPackage): [program: string, args: readonly string[]]
}

/** This copy can be replaced only after the person has moved it to where applications belong. */
export class MisplacedError extends Error {}

/** Throws where this copy cannot be replaced. */
export function systemInstaller(): Installer {
  if (process.platform === 'win32') {
    const args = { 'at-quit': ['/S'], attended: [], silent: ['/S', '/relaunch'] }
    return { unattended: true, command: ({ path, form }) => [path, args[form]] }
  }
  if (process.platform === 'darwin') {
    const application = join(dirname(process.execPath), '../..')
    // macOS runs a downloaded application from a read-only place until somebody moves it.
    if (application.includes('/AppTranslocation/')) {
      throw new MisplacedError('The application has to be moved to the Applications folder first')
    }
    return { unattended: true, command: shell(REPLACE_BUNDLE, application) }
  }
  return { unattended: process.getuid?.() === 0, command: shell(INSTALL_PACKAGE, '/usr/bin/kovela') }
}

const shell =
  (script: string, application: string): Installer['command'] =>
  ({ path, feed, form, pid }) => [
    '/bin/sh',
    ['-c', script, 'update', String(pid), path, application, form === 'at-quit' ? '' : 'start', feed],
  ]

/**
 * Unpacks the new bundle beside the old one, so that the change is two renames. The person may be logging out, which must
 * not end it between them.
 */
const REPLACE_BUNDLE = `
trap '' HUP TERM
while kill -0 "$1" 2>/dev/null; do sleep 0.2; done
new="$3.new"; old="$3.old"
rm -rf "$new" "$old"
if ditto -x -k "$2" "$new" && mv "$3" "$old"; then
  mv "$new"/*.app "$3" || mv "$old" "$3"
fi
rm -rf "$new"
if [ -e "$3" ]; then rm -rf "$old"; fi
if [ "$4" ]; then open "$3"; fi
`

/** Asks for the administrator's password. Without it the old version starts again. */
const INSTALL_PACKAGE = `
while kill -0 "$1" 2>/dev/null; do sleep 0.2; done
if [ "$(id -u)" = 0 ]; then run=env; else run=pkexec; fi
"$run" /usr/lib/kovela/node /usr/lib/kovela/install-update.js "$2" "$5"
if [ "$4" ]; then exec "$3"; fi
`
