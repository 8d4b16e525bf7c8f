import { type MarketplaceType, isMarketplace, marketplaces, namesOf } from '../../shared/market/marketplace'
import { ST11_STORE_CREATE_PAUSED, ST11_STORE_CREATE_PAUSED_MESSAGE } from '../../shared/st11/store-create'
import { button, element } from '../ui/elements'
import { marketMark } from './market-mark'

/** The marketplaces to choose from when a store is added. */
export function marketCards(open: (market: MarketplaceType) => void): HTMLElement {
  const cards = element('div', undefined, 'market-cards')
  for (const market of [...Object.keys(marketplaces), 'coupang']) {
    const paused = market === 'st11' && ST11_STORE_CREATE_PAUSED
    const card = button('', () => {
      if (isMarketplace(market)) open(market)
    })
    const words = element('span', undefined, 'words')
    words.append(
      element('strong', namesOf(market).name),
      element('span', paused ? ST11_STORE_CREATE_PAUSED_MESSAGE : explain(market), 'muted'),
    )
    card.append(marketMark(market), words)
    card.disabled = paused || !isMarketplace(market)
    if (card.disabled) card.append(element('span', paused ? '일시 중단' : '준비 중', 'chip'))
    cards.append(card)
  }
  return cards
}

function explain(market: string) {
  if (!isMarketplace(market)) return '연동을 준비하고 있습니다.'
  const { center, shopAsObject } = marketplaces[market]
  return `${center}에 로그인해 ${shopAsObject} 불러옵니다.`
}
