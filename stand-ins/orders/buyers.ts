import type { Dice } from '../dice'
import { places } from '../places'
import type { Buyer } from './order'

const families = ['김', '이', '박', '최', '정', '강', '조', '윤', '장', '임', '한', '오', '서', '신']
const names: readonly (readonly [name: string, id: string])[] = [
  ['다솜', 'dasom'],
  ['여울', 'yeoul'],
  ['한울', 'hanul'],
  ['미르', 'mir'],
  ['아라', 'ara'],
  ['가온', 'gaon'],
  ['나래', 'narae'],
  ['슬기', 'seulgi'],
  ['보람', 'boram'],
  ['새봄', 'saebom'],
  ['도담', 'dodam'],
  ['라온', 'raon'],
  ['별하', 'byeolha'],
  ['이든', 'ideun'],
]
const memos = [
  null,
  null,
  '문 앞에 놓아 주세요.',
  '부재 시 경비실에 맡겨 주세요.',
  '배송 전에 연락 주세요.',
  '공동현관 비밀번호는 #0000 입니다. "문 앞"에 두고 벨은 누르지 말아 주세요.',
]

/** A made-up buyer, with a phone number that nobody has. */
export function someBuyer(dice: Dice): Buyer {
  const [name, id] = dice.pick(names)
  return {
    name: dice.pick(families) + name,
    id: `${id}${dice.whole(10, 99)}`,
    phone: `010-0000-${dice.whole(1000, 9999)}`,
    place: dice.pick(places),
    door: `${dice.whole(101, 118)}동 ${dice.whole(1, 20)}0${dice.whole(1, 4)}호`,
  }
}

export const someMemo = (dice: Dice) => dice.pick(memos)
