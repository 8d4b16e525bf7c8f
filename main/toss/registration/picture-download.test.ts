import { Readable } from 'node:stream'
import { expect, test } from 'vitest'
import { systemClock } from '../../base/clock'
import { PictureDownloads } from './picture-download'

const MB = new Uint8Array(1024 * 1024)

function downloads(headers: Record<string, string>, parts: Iterable<Uint8Array>) {
  const asked: string[] = []
  const body = Readable.from(parts)
  const http = {
    async get(url: string) {
      asked.push(url)
      return { status: 200, headers, body }
    },
  }
  return { asked, body, pictures: new PictureDownloads({ clock: systemClock, http }) }
}

test('addresses are read as they stand in HTML', async () => {
  const { asked, pictures } = downloads({ 'content-type': 'image/png; x=1' }, [MB])
  expect(await pictures.get('//img.example/a?b=1&amp;c=2')).toMatchObject({ type: 'image/png' })
  expect(asked).toEqual(['https://img.example/a?b=1&c=2'])
  expect(await pictures.get('data:image/gif;base64,aGk=')).toEqual({
    type: 'image/gif',
    bytes: Buffer.from('hi'),
  })
  expect(asked).toHaveLength(1)
})

test.each([
  ['says so', { 'content-length': String(30 * MB.length + 1) }, 1],
  ['does not say so', {}, 31],
])('a picture that is too large is given up when the server %s', async (_, headers, count) => {
  const { body, pictures } = downloads(
    headers,
    Array.from({ length: count }, () => MB),
  )
  await expect(pictures.get('https://img.example/a')).rejects.toThrow('이미지가 30MB를 넘습니다')
  expect(body.destroyed).toBe(true)
})
