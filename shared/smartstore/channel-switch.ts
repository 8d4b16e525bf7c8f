import { isRecord } from '../base/checks'

/** Why the center's session does not work for the store. */
export interface ChannelRefusal {
  /** The list of channels could not be read, does not have the store, or the center refused the choice. */
  reason: 'no-list' | 'no-channel' | 'refused'
  status: number
}

/** How the center names a store that a login can manage. */
export interface ChannelChoice {
  roleNo?: unknown
  channelNo?: unknown
}

interface ChannelRequest {
  method?: string
  headers: Record<string, string>
  body?: string
}

/** Sends a request in the session that is to work for the store. `json`: undefined where the answer is none. */
type Send = (path: string, request: ChannelRequest) => Promise<{ status: number; json: unknown }>

const json = { accept: 'application/json', 'content-type': 'application/json' }

/**
 * Lets a session of the SmartStore center work for the store of this account id, until somebody chooses another one.
 * Everything that the center returns afterwards is about that store, so nothing may follow a refusal. `url` is the page
 * that the center would show next.
 */
export async function switchChannel(
  send: Send,
  accountId: string | undefined,
  url: string,
): Promise<ChannelRefusal | undefined> {
  const list = await send('/api/login/channels', { headers: { accept: json.accept } })
  if (!Array.isArray(list.json)) return { reason: 'no-list', status: list.status }
  const channel = list.json.filter(isRecord).find((other) => other.accountId === accountId)
  if (channel === undefined) return { reason: 'no-channel', status: list.status }
  const status = await chooseChannel(send, channel, url)
  return status === 200 ? undefined : { reason: 'refused', status }
}

/** The same for a store whose channel is known. Resolves to the status of the answer: 200 when it works for the store. */
export async function chooseChannel(
  send: Send,
  { roleNo, channelNo }: ChannelChoice,
  url: string,
): Promise<number> {
  const choice = Object.entries({ roleNo, channelNo, url })
    .map(([name, value]) => `${name}=${encodeURIComponent(String(value))}`)
    .join('&')
  const { status } = await send(`/api/login/change-channel?${choice}`, {
    method: 'POST',
    headers: json,
    body: '{}',
  })
  return status
}
