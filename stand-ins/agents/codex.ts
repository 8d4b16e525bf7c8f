/*
 * Plays one turn of a conversation and reports it as JSON events on standard output. Arguments and
 * `-c` settings are checked first, then the question is read from standard input, the conversation
 * is stored in the memory file, and `carryOut` does the work through a `Voice` that turns its
 * steps into events. `thread.started` comes before the other events.
 */
import { randomUUID } from 'node:crypto'
import { text } from 'node:stream/consumers'
import { jsonIn } from '../../shared/base/json'
import { readFlags, refuse } from './flags'
import { recall, remember } from './memory'
import { jsonLines } from './output'
import { carryOut, TurnFailed, type Voice } from './work'

const known = {
  '--json': 'alone',
  '--skip-git-repo-check': 'alone',
  '--ignore-user-config': 'alone',
  '--ignore-rules': 'alone',
  '-c': 'value',
} as const

/** Answers one question as Codex does. `given` stands after `exec`. */
export async function codex(given: readonly string[], file: string) {
  const [thread, rest] = given[0] === 'resume' ? [given[1], given.slice(2)] : [undefined, given]
  const { flags, others } = readFlags(rest, known)
  if (others.join(' ') !== '-' || !flags.has('--json'))
    refuse('only questions on standard input are played here')
  const settings = new Map<string, unknown>()
  for (const setting of flags.get('-c') ?? []) {
    // Splits at the first `=`, so a value may hold more of them: `a=b=c` gives the key `a` and the
    // value `b=c`. The `s` flag lets a value span lines. Of a repeated key the last value counts.
    const [, key = '', value = ''] = /^([^=]+)=(.*)$/s.exec(setting) ?? []
    settings.set(key, jsonIn(value))
  }
  if (settings.get('sandbox_mode') !== 'read-only' || settings.get('features.shell_tool') !== false) {
    refuse('the seller’s computer would be open')
  }
  const url = settings.get('mcp_servers.kovela.url')
  const token = process.env[String(settings.get('mcp_servers.kovela.bearer_token_env_var'))]
  if (typeof url !== 'string' || token === undefined) refuse('the configuration names no server')
  const question = await text(process.stdin)

  const memory = recall(file)
  if (thread !== undefined && !memory.conversations.includes(thread))
    refuse(`no rollout found for thread id ${thread}`)
  const session = thread ?? randomUUID()
  // Stored before the work starts, so a conversation whose turn fails can still be resumed.
  remember(file, { ...memory, conversations: [...memory.conversations, session] })

  const tell = jsonLines()
  const tools = new Map<string, string>()
  // `toolEnded` passes no name, so it is looked up under the id that `toolStarted` stored.
  const toolCall = (id: string) => ({ type: 'mcp_tool_call', id, server: 'kovela', tool: tools.get(id) })
  const voice: Voice = {
    say: (said) =>
      tell({ type: 'item.completed', item: { type: 'agent_message', id: randomUUID(), text: said } }),
    toolStarted(id, name) {
      tools.set(id, name)
      tell({ type: 'item.started', item: { ...toolCall(id), status: 'in_progress', error: null } })
    },
    toolEnded(id, failed) {
      const [status, error] = failed ? ['failed', { message: 'the tool has failed' }] : ['completed', null]
      tell({ type: 'item.completed', item: { ...toolCall(id), status, error } })
    },
    complain: (message) => tell({ type: 'error', message }),
  }
  tell({ type: 'thread.started', thread_id: session })
  try {
    await carryOut(question, { url, authorization: `Bearer ${token}` }, voice)
    tell({ type: 'turn.completed' })
  } catch (error) {
    // Only a failure that the question asked for becomes an event; other errors are thrown on and
    // end the program.
    if (!(error instanceof TurnFailed)) throw error
    tell({ type: 'turn.failed', error: { message: error.message } })
    process.exitCode = 1
  }
}
