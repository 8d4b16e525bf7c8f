/*
 * These tests drive AfterCollection with made-up automations that note when they run. They pin
 * down the order, the ownership check around each heartbeat, what a failure logs, and the extra
 * run for work found too late. The recorded log is shared through the hooks and set up anew for
 * each test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { DiagLogInput } from '../../../shared/diagnostics/log-record'
import { KovelaApiError } from '../../account/kovela-request'
import { configureDiagnostics } from '../../diagnostics/diag'
import { recordedLog } from '../../diagnostics/recorded-log'
import { AfterCollection } from './after-collection'

let log: DiagLogInput[]
beforeEach(() => {
  log = recordedLog()
})
afterEach(() => configureDiagnostics())

/**
 * An unreachable backend: the order automation fails with it below, yet the log gets no entry for
 * it.
 */
const offline = new KovelaApiError(0, 'NETWORK', '서버에 연결할 수 없습니다')

test('after a collection the owner cancels, buys and registers, whatever fails', async () => {
  const ran: string[] = []
  const automation = (operation: string, message: string, error?: Error) => ({
    failure: { operation, code: `${operation.toUpperCase()}_FAILED`, message },
    async run() {
      ran.push(operation)
      if (error) throw error
    },
  })
  // Ownership lasts while the number of heartbeats is at most `takenOverAfter`. With 0, the check
  // before the first heartbeat passes and the one after it fails (1 <= 0), so nothing runs.
  const collected = async (owner: boolean, takenOverAfter = Number.POSITIVE_INFINITY) => {
    let asked = 0
    const automations = new AfterCollection({
      automationOwner: () => owner && asked <= takenOverAfter,
      async heartbeat() {
        asked++
      },
    })
    automations.add(automation('cancel', '자동 취소 실행 실패', new Error('x'.repeat(300))))
    automations.add(automation('order', '자동 발주 실행 실패', offline), automation('invoice', ''))
    await automations.run()
  }
  await collected(false)
  await collected(true, 0)
  expect(ran).toEqual([])
  await collected(true)
  expect(ran).toEqual(['cancel', 'order', 'invoice'])
  // The error text has 300 letters, of which the log keeps 160. The prefix is not counted in that.
  expect(log).toEqual([
    expect.objectContaining({
      code: 'CANCEL_FAILED',
      message: `자동 취소 실행 실패: ${'x'.repeat(160)}`,
    }),
  ])

  // The seller gives the work to another computer while the orders are cancelled.
  ran.length = 0
  // The cancellation runs after heartbeat 1 (1 <= 1). Heartbeat 2 ends the ownership before the
  // order automation starts.
  await collected(true, 1)
  expect(ran).toEqual(['cancel'])
})

test('an update waits for the automations, also when one of them fails', async () => {
  const automations = new AfterCollection({ automationOwner: () => true, heartbeat: async () => {} })
  const running: boolean[] = []
  const failure = { operation: 'auto-cancel', code: 'AUTO_CANCEL_FAILED', message: '' }
  const run = async () => {
    running.push(automations.isRunning())
    throw offline
  }
  automations.add({ failure, run })
  await automations.run()
  expect([...running, automations.isRunning()]).toEqual([true, false])
})

test('what was collected while an automation was at work is not left for an hour', async () => {
  const automations = new AfterCollection({ automationOwner: () => true, heartbeat: async () => {} })
  const failure = { operation: 'auto-invoice', code: 'AUTO_INVOICE_FAILED', message: '' }
  let [collected, isAtWork] = [1, false]
  const seen: number[] = []
  // Returns at once when it is already at work, so a second call does not see the newer value by
  // itself.
  const run = async () => {
    if (isAtWork) return
    isAtWork = true
    seen.push(collected)
    await new Promise(setImmediate)
    isAtWork = false
  }
  automations.add({ failure, run })
  const first = automations.run()
  // One turn is enough for the first run to pass its heartbeat and note 1; only then does the
  // value change.
  await Promise.resolve()
  collected = 2
  // The second call finds the automation at work and only marks another round as wanted. The first
  // call does that round when it is the last one running, and notes 2.
  await Promise.all([first, automations.run()])
  expect(seen).toEqual([1, 2])
})
