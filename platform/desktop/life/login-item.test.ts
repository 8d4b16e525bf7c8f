import { expect, test } from 'vitest'
import { autostartEntry, launchAgent, windowsCommandLine } from './login-item'

const options = { name: 'Desk', internalName: 'desk' }

test('parts of the command line stay apart and unread, whatever folder the program stands in', () => {
  const unix = ['/home/a b/100% "$HOME" `id`/c\\d', '--at-login']
  expect(autostartEntry(options, unix)).toContain(
    'Exec="/home/a b/100%% \\\\"\\\\$HOME\\\\" \\\\`id\\\\`/c\\\\\\\\d" "--at-login"\n',
  )
  expect(launchAgent(options, ['/a & <b>'])).toContain('<string>/a &amp; &lt;b&gt;</string>')
  expect(windowsCommandLine(['C:\\My Apps\\', 'say "hi\\"'])).toBe('"C:\\My Apps\\\\" "say \\"hi\\\\\\""')
})
