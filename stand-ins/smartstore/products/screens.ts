import { type Incoming, Refusal, json } from '../../server'

/** The center's screens name themselves in their requests, and it refuses those that come from nowhere. */
export function fromScreen({ headers }: Pick<Incoming, 'headers'>, name: string) {
  if (headers['x-current-statename'] !== name || headers['x-to-statename'] !== name) {
    throw new Refusal(json({ code: 'BAD_REQUEST', message: `화면 정보를 확인해 주세요. (${name})` }, 400))
  }
}
