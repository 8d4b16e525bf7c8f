import { expect, test } from 'vitest'
import { migrateAppSettings } from '../account/app-settings'
import type { LocalTask, TaskState, TaskStoreResult } from '../tasks/task-record'
import { attentionCounts, attentionText, needsAttention } from './attention'
import { appNoticePolicy } from './notice-policy'

test.each([
  ['all', undefined, true, true],
  ['important', undefined, false, false],
  ['important', 'important', true, true],
  ['off', 'important', false, false],
] as const)('an inquiry at level %s, severity %s', (inquiryAppNotify, inquirySeverity, inbox, popup) => {
  const settings = { ...migrateAppSettings(), inquiryAppNotify, orderAppNotify: 'off' as const }
  expect(appNoticePolicy(settings, { type: 'inquiry', inquirySeverity })).toEqual({ inbox, popup })
})

test('an important order notice is listed even when popups are off; others follow their own level', () => {
  const settings = { ...migrateAppSettings(), orderAppNotify: 'off' as const }
  const type = 'auto-order'
  expect(appNoticePolicy(settings, { type, orderSeverity: 'important' })).toEqual({
    inbox: true,
    popup: false,
  })
  expect(appNoticePolicy(settings, { type, orderSeverity: 'normal' })).toEqual({ inbox: false, popup: false })
  expect(appNoticePolicy(settings, { type: 'diagnostics' })).toEqual({ inbox: true, popup: true })
})

const task = (state: TaskState, stores?: Record<string, TaskStoreResult>): LocalTask => ({
  taskId: 't',
  state,
  result: '실패했습니다',
  notification: {
    notificationId: 't',
    createdAt: 0,
    handler: 'system',
    type: 'soldout',
    title: '',
    body: '',
  },
  ...(stores ? { stores } : {}),
})

test('a task needs a person when it failed, or when a store waits for one', () => {
  const waiting = {
    a: { state: 'manual', result: '센터에서 처리' },
    b: { state: 'manual' },
    c: { state: 'done' },
  } as const
  const tasks = [
    task('pending'),
    task('pending', waiting),
    task('failed', waiting),
    task('manual'),
    task('done'),
  ]
  expect(tasks.map(needsAttention)).toEqual([false, true, true, true, false])
  expect(tasks.slice(1, 4).map(attentionText)).toEqual([
    '센터에서 처리\n',
    '실패했습니다\n센터에서 처리\n',
    '실패했습니다',
  ])
  const notice = { ...task('done').notification, read: false }
  const notifications = [notice, { ...notice, read: true }, { ...notice, unsupported: true }]
  expect(attentionCounts({ tasks, notifications }, 2)).toEqual({ tasks: 5, alerts: 1 })
})
