import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { pictureSize } from '../../../platform/desktop/pictures'
import { preparedProduct } from '../../../shared/products/testing'
import type { StoreSettingsView } from '../../../shared/stores/store-record'
import { FILES } from '../../../stand-ins/toss/hosts'
import { tossSetup, tossStores } from '../../../tools/testing/toss-setup'
import { systemClock } from '../../base/clock'
import { CodedError } from '../../base/errors'
import type { TossPage } from '../center/toss-page'
import { ProductPictures } from './product-pictures'

const [living] = tossStores
const HOST = 'https://image.ownerclan.example'
const store: StoreSettingsView = {
  ...living,
  marketplaceType: 'toss',
  hasOwnerclanPassword: true,
  credentials: {},
  detailHeaderHtml: `<img src="${HOST}/head.jpg">`,
}
let setup: Awaited<ReturnType<typeof tossSetup>>
let pictures: ProductPictures

beforeAll(async () => {
  // What a browser makes of a picture is to be seen in one.
  setup = await tossSetup({ browser: true })
  pictures = new ProductPictures({ clock: systemClock, http: setup.http, governor: setup.governor })
})
afterAll(() => setup.close())
beforeEach(() => {
  setup.pictures.site.clearFailures()
  setup.files.clearFailures()
  setup.storage.pictures.clear()
})

const inCenter = <Result>(task: (page: TossPage) => Promise<Result>) =>
  setup.access.products.work(living.storeId, { label: '상품 등록', priority: 'product' }, task)
const prepare = (names: readonly string[], description = '') =>
  inCenter((page) =>
    pictures.prepare(
      page,
      preparedProduct({ images: names.map((name) => `${HOST}/${name}`), description }),
      store,
    ),
  )
const sizeOf = (url: string) => pictureSize(setup.storage.pictures.get(url)!)

test('only pictures that fill a square become thumbnails, in their order', async () => {
  const { drawings } = setup.pictures
  drawings.set('framed', { width: 900, height: 800, border: 60 })
  drawings.set('wide', { width: 1200, height: 500 })
  setup.pictures.site.fail('GET /lost', { status: 404 })
  const { thumbnails, detailHtml } = await prepare(['wide', 'framed', 'lost', 'plain'])
  expect(thumbnails.map(sizeOf)).toEqual([
    { width: 1000, height: 1000 },
    { width: 1000, height: 1000 },
  ])
  expect(detailHtml).toMatch(new RegExp(`^<img src="${FILES}/uploads/[^"]+">$`))
})

test('without one the middle of the first is taken', async () => {
  setup.pictures.drawings.set('wide', { width: 1200, height: 500 })
  const { thumbnails } = await prepare(['wide', 'wide'])
  expect(thumbnails.map(sizeOf)).toEqual([{ width: 1000, height: 1000 }])
  const cut = await inCenter((page) => pictures.storeCut(page, thumbnails[0]!))
  expect(sizeOf(cut)).toEqual({ width: 1000, height: 1000 })
})

test('pictures of the detail page are wide enough, and those that fail are left out', async () => {
  setup.pictures.drawings.set('narrow', { width: 300, height: 400 })
  setup.pictures.site.fail('GET /broken', { body: 'no picture' })
  const html = `<p>컵</p><img src="${HOST}/narrow"><img src="//image.ownerclan.example/broken"><img src="file:///etc/hosts">`
  const { detailHtml } = await prepare(['plain'], html)
  const [, narrow = '', ...others] = [...detailHtml.matchAll(/src="([^"]+)"/g)].map(([, url = '']) => url)
  expect(others).toEqual([])
  expect(sizeOf(narrow)).toEqual({ width: 600, height: 800 })
})

test.each([
  [
    'the supplier is out of order',
    'GET /plain',
    'pictures',
    { status: 503 },
    '썸네일 이미지를 받지 못했습니다',
    'upstream',
  ],
  ['there is none', 'GET /plain', 'pictures', { status: 404 }, '썸네일 이미지를 받지 못했습니다', 'business'],
  [
    'nothing can be stored',
    'PUT /*',
    'files',
    { status: 500 },
    '토스 이미지 업로드 실패 (HTTP 500)',
    'upstream',
  ],
] as const)('a product gets no pictures when %s', async (_, route, host, failure, message, cls) => {
  const site = host === 'files' ? setup.files : setup.pictures.site
  site.fail(route, failure)
  await expect(prepare(['plain'])).rejects.toMatchObject({ message, cls })
})

test('a description is not lost while the supplier is out of order, even if the store has pictures of its own', async () => {
  setup.pictures.site.fail('GET /long', { status: 503 })
  await expect(prepare(['plain'], `<img src="${HOST}/long">`)).rejects.toMatchObject({ cls: 'upstream' })
  setup.pictures.site.fail('GET /head.jpg', { status: 503 })
  expect((await prepare(['plain'], `<img src="${HOST}/plain">`)).detailHtml).toContain('<img')
})

test('pictures of a server without https are stored, too', async () => {
  const http = {
    put: setup.http.put.bind(setup.http),
    async get(address: string, options: { signal: AbortSignal }) {
      if (address === `${HOST}/old`) throw new CodedError('ECONNREFUSED', 'refused', { cls: 'network' })
      return setup.http.get(address, options)
    },
  }
  const { governor } = setup
  const product = preparedProduct({
    images: [`${HOST}/plain`],
    description: `<p>컵</p><img src="${HOST.replace('https', 'http')}/old">`,
  })
  const { detailHtml } = await inCenter((page) =>
    new ProductPictures({ clock: systemClock, http, governor }).prepare(page, product, store),
  )
  expect(detailHtml).toContain(`<p>컵</p><img src="${FILES}`)
})

test('a picture is asked for again when the supplier was busy', async () => {
  setup.pictures.site.fail('GET /plain', { status: 503, times: 1 })
  expect((await prepare(['plain'])).thumbnails).toHaveLength(1)
})

test('an address that leads nowhere is the fault of the page', async () => {
  const html = '<p>컵</p><img src="images/1.jpg">'
  const { detailHtml } = await prepare(['plain'], html)
  expect(detailHtml).toContain('<p>컵</p>')
})

test('a page keeps its pictures while the supplier does not answer', async () => {
  setup.pictures.site.fail('GET /*', { ending: 'dropped' })
  const html = `<img src="${HOST}/1"><img src="${HOST}/2">`
  await expect(inCenter((page) => pictures.storeDetail(page, html, ''))).rejects.toMatchObject({
    message: '상세 이미지를 받지 못했습니다',
    cls: 'network',
  })
})
