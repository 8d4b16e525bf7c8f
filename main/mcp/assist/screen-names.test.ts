import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { CLASS_GUIDES } from './guides/class-guides'
import { GUIDE_TOPICS } from './guides/topics'
import { HELP_TOPICS, helpText } from './help-pack'
import { CODE_GUIDES } from './troubleshooting'

const textsIn = (...folders: string[]) =>
  folders
    .flatMap((folder) =>
      readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((file) => join(folder, file)),
    )
    .filter((file) => file.endsWith('.ts') && !/\btest|^main.mcp/.test(file))
    .map((file) => readFileSync(file, 'utf8'))
    .join('\n')

const ofPage = textsIn('renderer', 'shared')
/** Whole sentences may also come from the main process. */
const sentences = `${ofPage}\n${textsIn('main')}`

/** Whether the page shows this name. `…`, `n`, `N` and numbers may stand for what differs from time to time. */
function isOnScreen(name: string): boolean {
  const text = name.replaceAll(/[$()*+.?[\\\]^{|}]/g, String.raw`\$&`)
  const pattern = text
    .replaceAll(/…|\b[nN]\b/g, String.raw`\$\{.*?\}`)
    .replaceAll(/\d{2,}/g, String.raw`($&|\$\{.*?\})`)
  // A name may be the start of a longer text: "오너클랜 아이디 *", "자동 로그인 — 로그인이 풀리면 …".
  const whole = String.raw`['"\`}>|]\s*${pattern}(['"\`$|\\]|\s*(—|\*|\(|·|:|$))`
  return new RegExp(whole, 'm').test(name.endsWith('.') ? sentences : ofPage)
}

const namesIn = (text: string, [open, close]: readonly [string, string]) =>
  [...text.matchAll(new RegExp(`${open}([^${close}]+)${close}`, 'g'))].flatMap(([, name = '']) =>
    name.split(' → '),
  )

test('every name in the troubleshooting guides stands on a screen', () => {
  const guides = [...CODE_GUIDES.values(), ...Object.values(CLASS_GUIDES), ...GUIDE_TOPICS]
  const texts = guides.flatMap(({ title, meaning, steps, report }) => [title, meaning, ...steps, report])
  const names = new Set(texts.flatMap((text) => namesIn(text, ['「', '」'])))
  expect(names.size).toBeGreaterThan(50)
  expect([...names].filter((name) => !isOnScreen(name))).toEqual([])
})

test('every name in the help stands on a screen', () => {
  const names = new Set(HELP_TOPICS.flatMap((topic) => namesIn(helpText(topic), ['`', '`'])))
  expect(names.size).toBeGreaterThan(200)
  expect([...names].filter((name) => !isOnScreen(name))).toEqual([])
})
