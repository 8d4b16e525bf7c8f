/*
 * Plays one turn of a command-line agent. The flags are checked first, then the question is read
 * from standard input and the conversation looked up or begun in the memory file. `carryOut` does
 * the work and reports through a voice, which turns each event into lines of JSON. A result line
 * closes the turn, and the exit code is 1 if it failed.
 */
import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { text } from 'node:stream/consumers'
import { recordOf } from '../../shared/base/checks'
import { jsonIn } from '../../shared/base/json'
import { readFlags, refuse } from './flags'
import { recall, remember } from './memory'
import { jsonLines } from './output'
import { carryOut, type Connection, TurnFailed, type Voice } from './work'

/**
 * Tells `readFlags` which flags take a value and which stand alone.
 */
const known = {
  '-p': 'alone',
  '--verbose': 'alone',
  '--include-partial-messages': 'alone',
  '--strict-mcp-config': 'alone',
  '--output-format': 'value',
  '--mcp-config': 'value',
  '--tools': 'value',
  '--allowedTools': 'value',
  '--setting-sources': 'value',
  '--system-prompt': 'value',
  '--resume': 'value',
} as const

/** Answers one question as Claude Code does. */
export async function claude(given: readonly string[], file: string) {
  const { flags, others } = readFlags(given, known)
  const one = (name: keyof typeof known) => flags.get(name)?.[0]
  if (!flags.has('-p') || others.length > 0) refuse('only questions on standard input are played here')
  if (one('--output-format') !== 'stream-json' || !flags.has('--verbose'))
    refuse('stream-json needs --verbose')
  if (one('--tools') !== '' || one('--setting-sources') !== '') refuse('the seller’s computer would be open')
  if (one('--allowedTools') !== 'mcp__kovela') refuse('every tool would ask for a permission')
  // Resolves only when the input ends, so the caller has to close it.
  const question = await text(process.stdin)

  const memory = recall(file)
  const tell = jsonLines()
  const resumed = one('--resume')
  // An unknown conversation ends here, before anything is remembered and without an init line.
  if (resumed !== undefined && !memory.conversations.includes(resumed)) {
    const errors = [`No conversation found with session ID: ${resumed}`]
    tell({
      type: 'result',
      subtype: 'error_during_execution',
      is_error: true,
      session_id: randomUUID(),
      errors,
    })
    process.exitCode = 1
    return
  }
  const session = resumed ?? randomUUID()
  // Remembered before the work starts, so that a conversation can be resumed even if its first
  // turn fails.
  remember(file, { ...memory, conversations: [...memory.conversations, session] })
  tell({ type: 'system', subtype: 'init', session_id: session })

  const voice: Voice = {
    say(said) {
      // Pieces have up to three characters: "Hello" becomes "Hel" and "lo". The flag `s` keeps
      // line breaks, and `u` keeps characters outside the basic plane whole.
      for (const piece of said.match(/.{1,3}/gsu) ?? []) {
        const delta = { type: 'text_delta', text: piece }
        tell({ type: 'stream_event', event: { type: 'content_block_delta', delta } })
      }
      // The whole text follows its pieces, so a reader must not add the two together.
      tell({ type: 'assistant', message: { content: [{ type: 'text', text: said }] } })
    },
    // The id links this call with the result that `toolEnded` reports.
    toolStarted: (id, name) =>
      tell({
        type: 'assistant',
        message: { content: [{ type: 'tool_use', id, name: `mcp__kovela__${name}` }] },
      }),
    toolEnded: (id, failed, answer) =>
      tell({
        type: 'user',
        message: { content: [{ type: 'tool_result', tool_use_id: id, is_error: failed, content: answer }] },
      }),
  }
  const end = { type: 'result', session_id: session }
  try {
    await carryOut(question, connectionIn(one('--mcp-config') ?? ''), voice)
    tell({ ...end, subtype: 'success', is_error: false })
  } catch (error) {
    // Only a failed turn becomes a result line; other errors go up to the caller. The subtype
    // stays "success", so `is_error` alone marks the failure.
    if (!(error instanceof TurnFailed)) throw error
    tell({ ...end, subtype: 'success', is_error: true, result: error.message })
    process.exitCode = 1
  }
}

function connectionIn(config: string): Connection {
  const { kovela } = recordOf(recordOf(jsonIn(readFileSync(config, 'utf8'))).mcpServers)
  const { type, url, headers } = recordOf(kovela)
  // The key has to be spelled exactly so, as names in a plain object depend on case.
  const authorization = recordOf(headers)['Authorization']
  if (type !== 'http' || typeof url !== 'string' || typeof authorization !== 'string') {
    refuse('the configuration names no server')
  }
  return { url, authorization }
}
