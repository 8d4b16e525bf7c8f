import type { DeleteTarget } from '../../../shared/products/keeping/deletion-record'
import type { DeletePort, DeleteProductRow } from './deletion'

export const row = (id: number, more: Partial<DeleteProductRow> = {}): DeleteProductRow => ({
  id: String(id),
  channelNos: [`5${id}`],
  name: `상품 ${id}`,
  status: 'SALE',
  accountId: 'mine',
  registeredAt: id,
  saleCount: 0,
  subscription: false,
  ...more,
})

export const rows = (count: number): DeleteProductRow[] =>
  Array.from({ length: count }, (_, index) => row(index + 1))

export const targetOf = ({ id, channelNos, name }: DeleteProductRow): DeleteTarget => ({
  id,
  channelProductNo: channelNos[0] ?? '',
  productName: name,
})

/** A marketplace with these products. It deletes at once, unless a test replaces an operation. */
export function fakePort(products: DeleteProductRow[], replaced: Partial<DeletePort> = {}) {
  const sent: string[][] = []
  const port: DeletePort = {
    async products(statuses, page, size) {
      const found = products
        .filter(({ status }) => statuses.some((wanted) => wanted === status))
        .toSorted((a, b) => b.registeredAt - a.registeredAt)
      return { total: found.length, rows: found.slice(page * size, (page + 1) * size) }
    },
    findByChannelNos: async (numbers) =>
      products.filter(({ channelNos }) => channelNos.some((number) => numbers.includes(number))),
    async startDelete(ids) {
      sent.push([...ids])
      for (const id of ids) {
        const index = products.findIndex((product) => product.id === id)
        if (index >= 0) products.splice(index, 1)
      }
      return { status: 'STARTED' }
    },
    progress: async () => ({ completed: true, successIds: sent.flat(), messages: new Map() }),
    ...replaced,
  }
  return { port, sent, products }
}
