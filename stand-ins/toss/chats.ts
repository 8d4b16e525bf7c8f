/*
 * Keeps buyers' chats with the shops in memory and serves them to a shop's login. A chat starts in
 * ask, from an order in the book; its messages, like later ones from say, pass through #add, which
 * keeps lastAt in step so that the list can be sorted by it. The routes find the shop with shopOf
 * before they touch a chat, and partOf cuts their lists into pages.
 */
import { HOUR, MINUTE } from '../../shared/base/time'
import { Dice } from '../dice'
import type { Order } from '../orders/order'
import type { OrderBook } from '../orders/order-book'
import type { Site } from '../server'
import type { Account } from './accounts'
import { refuse, shopOf, success } from './envelope'
import { clockTime } from './orders/rows'

/**
 * A CONTEXT message shows the order the chat is about and has no participantType; a TEXT message
 * comes from one of the two sides.
 */
interface Message {
  messageId: number
  participantType?: 'USER' | 'MERCHANT'
  type: 'TEXT' | 'CONTEXT'
  message: string
  imageUrls: string[]
  sentAt: string
  context?: Record<string, unknown>
}

export interface Chat {
  roomId: number
  merchantId: string
  isClosedSession: boolean
  order: Order
  /** The oldest first. */
  messages: Message[]
  /** When the last of them was sent. */
  lastAt: number
}

const questions = [
  ['언제 출발하나요?', "주말 전에 받을 수 있을까요? '급해요'"],
  ['색상을 잘못 골랐어요. 바꿀 수 있나요?'],
  ['송장 조회가 안 됩니다.', '확인 부탁드립니다.'],
  ['두 개를 사면 배송비는 한 번만 내나요?'],
] as const
const answer = '안녕하세요, 고객님. 확인 후 바로 안내드리겠습니다.'

/** All buyers' chats with the shops. */
export class Chats {
  readonly #dice = new Dice(20_270_103)
  readonly #all: Chat[] = []
  /**
   * Rooms and messages draw on the same counter: the first chat is room 30001, its context message
   * 30002 and its first question 30003.
   */
  #serial = 30_000

  constructor(private readonly book: OrderBook) {}

  /** The chat with the latest message first. */
  of(merchantId: string): Chat[] {
    // The sort is stable, so reversing first puts the chat opened later ahead where two have the
    // same lastAt. The steps work on copies, and #all keeps its order.
    return this.#all
      .filter((chat) => chat.merchantId === merchantId)
      .toReversed()
      .toSorted((a, b) => b.lastAt - a.lastAt)
  }

  /** A buyer opens a chat from an order, and asks. */
  ask(merchantId: string, now = Date.now()): Chat {
    const order = this.#dice.pick(this.book.of(merchantId))
    const chat: Chat = {
      roomId: ++this.#serial,
      merchantId,
      isClosedSession: false,
      order,
      messages: [],
      lastAt: now,
    }
    this.#all.push(chat)
    const context = {
      title: order.goods.name,
      description: order.option,
      productId: Number(order.goods.productNo),
      thumbnail: `https://static.toss.im/products/${order.goods.productNo}.jpg`,
      orderProductId: Number(order.productOrderNo),
    }
    // The context goes in before the questions, so it is the oldest message of the chat.
    this.#add(chat, now, { type: 'CONTEXT', message: '', context })
    for (const message of this.#dice.pick(questions)) this.say(chat, 'USER', message, now)
    return chat
  }

  say(chat: Chat, participantType: 'USER' | 'MERCHANT', message: string, now = Date.now()): Message {
    return this.#add(chat, now, { participantType, type: 'TEXT', message })
  }

  /** Some that wait for an answer, and some that have one. */
  addWeek(merchantId: string, { open = 3, answered = 25 } = {}, now = Date.now()) {
    // Counts down so that older chats are opened first. With 25 answered, the first is asked 148
    // hours before now and the last 52; those with an even index, 12 of them, are closed. The
    // three open ones follow at 15, 10 and 5 hours before now.
    for (let index = answered; index > 0; index--) {
      const askedAt = now - 48 * HOUR - index * 4 * HOUR
      const chat = this.ask(merchantId, askedAt)
      this.say(chat, 'MERCHANT', answer, askedAt + 30 * MINUTE)
      chat.isClosedSession = index % 2 === 0
    }
    for (let index = open; index > 0; index--) this.ask(merchantId, now - index * 5 * HOUR)
  }

  #add(chat: Chat, now: number, message: Omit<Message, 'messageId' | 'sentAt' | 'imageUrls'>): Message {
    const added = { ...message, messageId: ++this.#serial, imageUrls: [], sentAt: clockTime(now) }
    chat.messages.push(added)
    chat.lastAt = now
    return added
  }
}

const ROOMS = '/api-public/v3/shopping-chat/rooms'

/** A part of a list, and where the next one begins. */
function partOf<Row>(rows: readonly Row[], { size = '' }: Record<string, string>, cursor = '0') {
  // The cursor is an offset written as text. With 45 rows and size 20 the pages begin at 0, 20 and
  // 40, and the last has null as its next. A missing size becomes 0 and is refused, as is one
  // above 30.
  const [start, count] = [Number(cursor), Number(size)]
  if (!Number.isInteger(start) || !(count > 0 && count <= 30)) {
    throw refuse('INVALID_PARAMETER', '조회 조건을 확인해 주세요.')
  }
  const end = start + count
  return { items: rows.slice(start, end), next: end < rows.length ? String(end) : null }
}

export function chatRoutes(api: Site<Account>, chats: Chats) {
  const chatOf = (merchantId: number, roomId: string | undefined) => {
    // Searches only the chats of the caller's shop, so a room of another shop counts as not found.
    const chat = chats.of(String(merchantId)).find((other) => String(other.roomId) === roomId)
    if (chat === undefined) throw refuse('ROOM_NOT_FOUND', '채팅방을 찾을 수 없습니다.')
    return chat
  }

  api.on(`GET ${ROOMS}`, (call) => {
    const { merchantId } = shopOf(call)
    if (call.query.filter !== 'ALL') throw refuse('INVALID_PARAMETER', '조회 조건을 확인해 주세요.')
    const { items, next } = partOf(chats.of(String(merchantId)), call.query, call.query.nextCursor)
    const rooms = items.map(({ roomId, isClosedSession, order }) => ({
      roomId,
      isClosedSession,
      receiver: { name: order.purchase.buyer.name },
    }))
    return success({ items: rooms, paging: { nextCursor: next } })
  })

  api.on(`GET ${ROOMS}/:roomId/messages`, (call) => {
    const { messages } = chatOf(shopOf(call).merchantId, call.params.roomId)
    // Newest first, so prevCursor leads to older messages.
    const { items, next } = partOf(messages.toReversed(), call.query, call.query.prevCursor)
    return success({ items, paging: { prevCursor: next } })
  })

  api.on<{ message?: string; attachmentIds?: unknown }>(`POST ${ROOMS}/:roomId/messages`, (call) => {
    const chat = chatOf(shopOf(call).merchantId, call.params.roomId)
    const { message = '', attachmentIds } = call.body
    // The length is measured before trimming: 500 characters and a trailing blank are refused.
    // attachmentIds must be an array, even an empty one, but its content is not used.
    if (message.trim() === '' || message.length > 500 || !Array.isArray(attachmentIds)) {
      throw refuse('INVALID_PARAMETER', '메시지를 확인해 주세요.')
    }
    return success([chats.say(chat, 'MERCHANT', message.trim(), call.time)])
  })
}
