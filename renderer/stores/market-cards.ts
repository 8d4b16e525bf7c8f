import { type MarketplaceType, marketAreas } from '../../shared/market/marketplace'
import { ST11_STORE_CREATE_PAUSED, ST11_STORE_CREATE_PAUSED_MESSAGE } from '../../shared/st11/store-create'
import { marketplaceLabels } from '../frame/nav-config'
import { button, element } from '../ui/elements'
import { marketMark } from './market-mark'

const lines: Readonly<Record<string, string>> = {
  naver: '스마트스토어센터에 로그인해 스토어를 불러옵니다.',
  toss: '토스쇼핑 파트너스에 로그인해 상점을 불러옵니다.',
  st11: '11번가 셀러오피스에 로그인해 스토어를 불러옵니다.',
  coupang: '연동을 준비하고 있습니다.',
}

/** The marketplaces to choose from when a store is added. */
export function marketCards(open: (market: MarketplaceType) => void): HTMLElement {
  const cards = element('div', undefined, 'market-cards')
  for (const [market, line] of Object.entries(lines)) {
    const paused = market === 'st11' && ST11_STORE_CREATE_PAUSED
    const card = button('', () => {
      if (isMarketplace(market)) open(market)
    })
    const words = element('span', undefined, 'words')
    words.append(
      element('strong', marketplaceLabels[market]),
      element('span', paused ? ST11_STORE_CREATE_PAUSED_MESSAGE : line, 'muted'),
    )
    card.append(marketMark(market), words)
    card.disabled = paused || !isMarketplace(market)
    if (card.disabled) card.append(element('span', paused ? '일시 중단' : '준비중', 'chip'))
    cards.append(card)
  }
  return cards
}

const isMarketplace = (market: string): market is MarketplaceType => Object.hasOwn(marketAreas, market)
