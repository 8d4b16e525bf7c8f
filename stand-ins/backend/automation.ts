/*
 * Decides which computer of an account holds the lease for automatic work, and hands commands to
 * the computers. A computer keeps its lease by heartbeats, a claim takes it at once, and a release
 * gives it up. Commands ride along in heartbeat replies until a result is posted. The events at
 * the end change the lease or add a command for every account.
 */
import { randomUUID } from 'node:crypto'
import { type Call, json, noContent } from '../server'
import { type Account, type BackendSite, accountOf, areTexts, refusal } from './account'

/** Which computer of an account does the automatic work. */
export interface Lease {
  deviceId: string
  label: string
  heartbeatAt: number
}

/** A command of the maker for an installed copy; sent with each heartbeat until there is a result. */
export interface Command {
  commandId: string
  type: string
  message?: string
  result?: unknown
}

interface LeaseRequest {
  deviceId: string
  label: string
  /**
   * Left out, it counts as true; `false` asks for the state without taking a free lease.
   */
  takeover?: false
}

/** Longer than a computer works on after its last heartbeat, so that two never work at the same time. */
const STALE_MS = 120_000

const replyTo = (deviceId: string, lease: Lease | undefined) =>
  lease
    ? {
        owner: lease.deviceId === deviceId,
        ownerDeviceId: lease.deviceId,
        ownerLabel: lease.label,
        heartbeatAt: lease.heartbeatAt,
      }
    : { owner: false }

/** Two computers without an id would both be the one that holds the lease. */
function deviceOf({ body: { deviceId, label } }: Call<Account, LeaseRequest>) {
  if (!areTexts(deviceId, label)) throw refusal(400, 'DEVICE_INVALID', '기기 정보를 확인하세요.')
  return { deviceId, label }
}

export function automationRoutes(site: BackendSite, accounts: readonly Account[], now: () => number) {
  site.on<LeaseRequest>('POST /automation/claim', (call) => {
    const account = accountOf(call)
    const { deviceId, label } = deviceOf(call)
    account.lease = { deviceId, label, heartbeatAt: now() }
    return json(replyTo(deviceId, account.lease))
  })

  site.on<LeaseRequest>('POST /automation/heartbeat', (call) => {
    const account = accountOf(call)
    const { deviceId, label } = deviceOf(call)
    const { takeover = true } = call.body
    const { lease } = account
    // At exactly 120 seconds of silence the lease is free. Its holder may renew it even later, as
    // long as no other computer has taken it.
    const free = lease === undefined || now() - lease.heartbeatAt >= STALE_MS
    if (lease?.deviceId === deviceId || (free && takeover)) {
      account.lease = { deviceId, label, heartbeatAt: now() }
    }
    // A computer gets the open commands whether or not it holds the lease.
    const commands = account.commands.filter(({ result }) => result === undefined)
    return json({ ...replyTo(deviceId, account.lease), ...(commands.length > 0 && { commands }) })
  })

  site.on<LeaseRequest>('POST /automation/release', (call) => {
    const account = accountOf(call)
    // A computer that has lost the lease must not end that of its successor.
    if (account.lease?.deviceId === call.body.deviceId) account.lease = undefined
    return noContent()
  })

  site.on('POST /automation/commands/:id/result', (call) => {
    const command = accountOf(call).commands.find(({ commandId }) => commandId === call.params.id)
    const { installId, ok, result } = call.body
    if (!areTexts(installId) || typeof ok !== 'boolean' || String(result).length > 500) {
      throw refusal(400, 'RESULT_INVALID', '실행 결과를 확인하세요.')
    }
    // The whole body is stored, which also marks the command as done. An unknown id gets the same
    // reply.
    if (command) command.result = call.body
    return noContent()
  })

  site.event('other-computer', {
    title: 'Another computer takes the automatic work over',
    fields: ['label'],
    run({ label = '' }) {
      for (const account of accounts) {
        // No computer knows this random id, so heartbeats find a foreign owner until the lease is
        // 120 seconds old or somebody claims it.
        account.lease = { deviceId: randomUUID(), label: label || '사무실', heartbeatAt: now() }
      }
    },
  })

  site.event('no-computer', {
    title: 'No computer does the automatic work',
    run() {
      for (const account of accounts) account.lease = undefined
    },
  })

  site.event('command', {
    title: 'The maker requests an error report or an update',
    fields: ['type', 'message'],
    run({ type = '', message = '' }) {
      const command = { commandId: randomUUID(), type: type || 'error-report', ...(message && { message }) }
      // A copy for each, or a result from one account would end the command for all.
      for (const account of accounts) account.commands.push({ ...command })
      return command
    },
  })
}
