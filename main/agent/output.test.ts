import { expect, test } from 'vitest'
import { claudeCall, parseClaudeLine } from './claude'
import { codexCall, parseCodexLine } from './codex'

const delta = (type: string, text: unknown) => ({
  type: 'stream_event',
  event: { type: 'content_block_delta', delta: { type, text } },
})
const assistant = (...content: unknown[]) => ({ type: 'assistant', message: { content } })
const failed = { kind: 'result', isError: true }

test.each<[unknown, unknown[]]>([
  [{ type: 'system', subtype: 'init', session_id: 's' }, [{ kind: 'session', sessionId: 's' }]],
  [{ type: 'system', subtype: 'other', session_id: 's' }, []],
  [delta('text_delta', '안녕'), [{ kind: 'text', text: '안녕' }]],
  [delta('text_delta', ''), []],
  [delta('thinking_delta', '음'), []],
  [
    assistant(
      { type: 'text', text: '안녕' },
      7,
      { type: 'tool_use', id: '1', name: 'a' },
      { type: 'tool_use', id: '2', name: 'b' },
    ),
    [
      { kind: 'tool-start', toolUseId: '1', tool: 'a' },
      { kind: 'tool-start', toolUseId: '2', tool: 'b' },
    ],
  ],
  [
    { type: 'user', message: { content: [{ type: 'tool_result', tool_use_id: '1', is_error: 'yes' }] } },
    [{ kind: 'tool-end', toolUseId: '1', error: false }],
  ],
  [
    { type: 'result', subtype: 'success', is_error: false, session_id: 's' },
    [{ kind: 'result', isError: false, sessionId: 's' }],
  ],
  [
    { type: 'result', subtype: 'error_max_turns', is_error: false, errors: ['하나', 2, '둘'] },
    [{ ...failed, result: '하나; 둘' }],
  ],
  [{ type: 'result', is_error: true, result: '', errors: ['안 읽음'] }, [{ ...failed, result: '' }]],
  [['list'], []],
  [null, []],
])('Claude Code says %j', (line, events) => {
  expect(parseClaudeLine(` ${JSON.stringify(line)}\r`)).toEqual(events)
  expect(parseClaudeLine('no JSON')).toEqual([])
})

const item = (type: string, more: object) => ({ type, item: { type: 'mcp_tool_call', id: '1', ...more } })

test.each<[unknown, unknown[]]>([
  [{ type: 'thread.started', thread_id: 't' }, [{ kind: 'session', sessionId: 't' }]],
  [item('item.started', { tool: 'a' }), [{ kind: 'tool-start', toolUseId: '1', tool: 'a' }]],
  [item('item.started', { type: 'reasoning' }), []],
  [
    item('item.completed', { status: 'completed', error: null }),
    [{ kind: 'tool-end', toolUseId: '1', error: false }],
  ],
  [item('item.completed', { status: 'failed' }), [{ kind: 'tool-end', toolUseId: '1', error: true }]],
  [
    item('item.completed', { status: 'completed', error: { message: 'x' } }),
    [{ kind: 'tool-end', toolUseId: '1', error: true }],
  ],
  [item('item.completed', { type: 'agent_message', text: '안녕' }), [{ kind: 'text', text: '안녕' }]],
  [{ type: 'turn.completed' }, [{ kind: 'result', isError: false }]],
  [{ type: 'turn.failed', error: { message: '한도' } }, [{ ...failed, result: '한도' }]],
  [{ type: 'turn.failed' }, [failed]],
  [{ type: 'error', message: '끊김' }, [{ ...failed, result: '끊김' }]],
  [{ type: 'turn.started' }, []],
])('Codex says %j', (line, events) => {
  expect(parseCodexLine(JSON.stringify(line))).toEqual(events)
})

test('a conversation goes on where each of the programs expects its name', () => {
  const claude = claudeCall({ mcpConfigPath: '/mcp.json', sessionId: 's' })
  expect(claude.arguments.slice(-2)).toEqual(['--resume', 's'])
  expect(claude.arguments[claude.arguments.indexOf('--tools') + 1]).toBe('')
  const codex = codexCall({ mcpUrl: 'http://127.0.0.1:1/mcp', token: 'secret', sessionId: 't' })
  expect(codex.arguments.slice(0, 3)).toEqual(['exec', 'resume', 't'])
  // Other users of the computer can read command lines.
  expect(codex.arguments.join(' ')).not.toContain('secret')
  expect(codexCall({ mcpUrl: '', token: '', sessionId: undefined }).arguments[1]).toBe('--json')
})
