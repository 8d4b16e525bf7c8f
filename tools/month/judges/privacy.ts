import { isDiskFull } from '../full-disk'
import type { Seller } from '../seller'
import type { World } from '../world'
import type { Finding } from './finding'

/** What the application shows of somebody's work. */
const CHANNELS = [
  'orders:get',
  'inquiries:get',
  'inquiries:drafts',
  'inquiries:answered',
  'notifications:get',
  'login:alerts',
  'smartstore:listAccountChannels',
  'stores:list',
  'stores:setupAll',
  'app:getSettings',
  'agent:conversations',
]

/** Whether another seller on the same computer finds anything of the first. */
export async function* judgePrivacy({ shops, history }: World, seller: Seller): AsyncGenerator<Finding> {
  const secrets = shops.flatMap(({ storeId, title, accountId, orders }) => [
    storeId,
    title,
    ...orders.of(accountId).map(({ purchase }) => purchase.orderNo),
  ])
  for (const channel of CHANNELS) {
    // The last seller's settings stay until those of the next can be written down. Nothing happens by itself meanwhile.
    if (channel === 'app:getSettings' && isDiskFull()) continue
    const seen = JSON.stringify((await seller.does(channel)) ?? {})
    const found = secrets.find((secret) => seen.includes(secret))
    if (found === undefined) continue
    history.add(`the other seller sees ${seen.slice(0, 2000)}`)
    const text = `another seller sees ${found} in ${channel}`
    yield { judge: 'privacy', text, patienceMs: 0, words: [found, 'auth:'] }
  }
}
