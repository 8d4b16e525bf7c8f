import { expect, test } from 'vitest'
import { appendCertificationHtml, productDetailHtml } from './detail-html'

test('certificates are shown below the description, as data', () => {
  const blank = { certificateType: ' ' }
  const html = appendCertificationHtml('<p>컵</p>', [
    blank,
    { certificateType: '<b>KC</b>', companyName: "A&B's" },
  ])
  expect(html).toMatch(/^<p>컵<\/p>\n<div /)
  expect(html.match(/<table/g)).toHaveLength(1)
  expect(html).not.toContain('<hr')
  expect(html).toContain('&lt;b&gt;KC&lt;/b&gt;')
  expect(html).toContain('A&amp;B&#39;s')
  expect(appendCertificationHtml('', [], ' CB1,CB2 ')).toContain('인증정보 : CB1,CB2<')
  // What is known of the certificates is blank.
  expect(appendCertificationHtml('<p>', [blank], 'CB1')).toBe('<p>')
})

test("the store's header and footer surround it, and pictures come over https", () => {
  const html = `<img SRC = 'http://a.example/1.jpg'><img data-src=HTTP://b.example/><a href="http://c.example">`
  const product = { description: html, certificateInformation: [], certificationInfo: '[object Object]' }
  expect(productDetailHtml(product, { detailHeaderHtml: ' ', detailFooterHtml: '<p>footer</p> ' })).toBe(
    `<img SRC = 'https://a.example/1.jpg'><img data-src=https://b.example/><a href="http://c.example">\n<p>footer</p>`,
  )
})
