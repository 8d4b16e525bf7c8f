/*
 * Sends each start of the program down one branch, chosen by the program's name and its first
 * words. Questions about version and login are answered even when logged out; the work itself
 * needs `loggedIn`, which a login command writes to the memory file for later runs.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { claude } from './claude'
import { codex } from './codex'
import { refuse } from './flags'
import { recall, remember } from './memory'

/*
 * Plays the command-line programs of the two assistants. `install.ts` writes small scripts that start it under their
 * names.
 */

const [name, file = '', ...given] = process.argv.slice(2)
const memory = recall(file)

async function aboutItself(answer: () => void) {
  if (memory.fault === 'exit') process.exit(1)
  // The longest delay a Node timer takes; a greater one would fire after a millisecond.
  if (memory.fault === 'hang') await wait(2 ** 31 - 1)
  answer()
}

/**
 * At most two words count, so `claude auth status --json` is still `claude auth status`.
 */
const asked = `${name} ${given.slice(0, 2).join(' ')}`
if (asked === 'claude --version') await aboutItself(() => console.log('2.1.4 (Claude Code)'))
else if (asked === 'codex --version') await aboutItself(() => console.log('codex-cli 0.146.0'))
else if (asked === 'claude auth status') {
  await aboutItself(() => console.log(JSON.stringify({ loggedIn: memory.loggedIn })))
} else if (asked === 'codex login status') {
  await aboutItself(() => process.exit(memory.loggedIn ? 0 : 1))
} else if (asked === 'claude auth login' || asked === 'codex login')
  remember(file, { ...memory, loggedIn: true })
else if (!memory.loggedIn) refuse('not logged in')
else if (name === 'claude') await claude(given, file)
else if (name === 'codex' && given[0] === 'exec') await codex(given.slice(1), file)
else refuse(`unknown command: ${given.join(' ')}`)
