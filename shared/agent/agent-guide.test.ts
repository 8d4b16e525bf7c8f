import { expect, test } from 'vitest'
import { toolLabel } from './agent-guide'

test.each([
  ['get_overview', '현황 조회'],
  ['mcp__kovela__get_overview', '현황 조회'],
  ['mcp__kovela__other', 'mcp__kovela__other'],
  ['get_overview_2', 'get_overview_2'],
  ['constructor', 'constructor'],
  ['mcp__kovela__toString', 'mcp__kovela__toString'],
])('the tool %s is shown as %s', (name, label) => {
  expect(toolLabel(name)).toBe(label)
})
