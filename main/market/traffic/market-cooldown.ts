import { withParticle } from '../../../shared/base/particles'
import { type MarketArea, marketplacesByArea } from '../../../shared/market/marketplace'
import { clockTime } from '../../../shared/base/time'
import { CodedError } from '../../base/errors'

/** A response by which a marketplace tells us to stop sending requests. */
export interface MarketBlock {
  /** `429`, or the four digits of a Cloudflare error. */
  code: string
  rayId?: string
  /** The address that was banned. */
  ip?: string
}

/** The pause after a block. The last one is kept, because it determines how long the next one lasts. */
export interface MarketCooldown extends MarketBlock {
  startedAt: number
  until: number
  /** How many blocks in a row came before this one; -1 after a single 429. */
  level: number
  ended?: true
}

/** A plain 403 is no block: marketplaces also send it to accounts that are not logged in. */
export function detectMarketBlock(status: number, text = ''): MarketBlock | undefined {
  if (status !== 403 && status !== 429) return undefined
  const code =
    /error code:\s*(1\d{3})/i.exec(text)?.[1] ??
    (/cloudflare/i.test(text) ? /Error\s*(1\d{3})/.exec(text)?.[1] : undefined)
  if (code === undefined) return status === 429 ? { code: '429' } : undefined
  return {
    code,
    rayId: /Ray ID:\s*([0-9a-f]+)/i.exec(text)?.[1],
    ip: /banned your IP address \(([0-9a-fA-F.:]+)\)/.exec(text)?.[1],
  }
}

/** Tells the seller why automatic work is paused, and until when. */
export function cooldownMessage(market: MarketArea, { code, until }: MarketCooldown): string {
  const { name } = marketplacesByArea[market]
  const reason = ['429', '1015'].includes(code) ? '요청이 많다며 잠시' : '이 인터넷 주소의 접속을'
  return `${withParticle(name, '이/가')} ${reason} 막았습니다. ${clockTime(until)}에 다시 시작합니다.`
}

export class MarketCooldownError extends CodedError {
  constructor(
    readonly market: MarketArea,
    readonly cooldown: MarketCooldown,
  ) {
    super('MARKET_COOLDOWN', cooldownMessage(market, cooldown), { cls: 'upstream' })
  }
}

/** The marketplace has blocked us, so it has not looked at what it was asked. */
export class MarketBlockError extends CodedError {
  constructor(
    code: string,
    message: string,
    readonly block: MarketBlock,
  ) {
    super(code, message, { cls: 'upstream' })
  }
}

export class LoggedOutError extends CodedError {
  constructor(
    market: MarketArea,
    /** It was noticed after a request had done its work. */
    readonly isAfterwards = false,
  ) {
    super('LOGGED_OUT', `${marketplacesByArea[market].name} 로그인이 필요합니다.`, { cls: 'auth' })
  }
}
