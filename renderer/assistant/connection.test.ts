import { expect, test } from 'vitest'
import { someBackend } from '../testing/fake-backend'
import { refusing, type Screen } from '../testing/screen'
import { stage } from '../testing/test-stage'

async function openCard(enabled = true): Promise<Screen> {
  const backend = someBackend()
  backend.settings.mcpEnabled = enabled
  const screen = await stage.open({ backend })
  await screen.press('앱 설정')
  await screen.sees(enabled ? '✓ AI 연결 가능' : 'AI 연결 꺼짐')
  return screen
}

const copied = (screen: Screen) => String(screen.calls('app.copyText').at(-1)?.[0])
const valueOf = (screen: Screen, name: string) => screen.page.evaluate(`findControl('${name}').value`)

test('every copy has the token of this moment, whatever the card shows', async () => {
  const screen = await openCard()
  const { assistant } = screen.backend
  await screen.press('프롬프트 복사')
  await screen.sees('연결 프롬프트를 복사했습니다.')
  expect(copied(screen)).toContain(assistant.token)
  expect(await screen.text()).not.toContain(assistant.token)

  await screen.press('직접 설정하기 (AI별)')
  for (const [client, part] of [
    ['Claude Code', '--env KOVELA_MCP_TOKEN=new-token --scope user kovela'],
    ['Codex', 'KOVELA_MCP_TOKEN = "new-token" }'],
    ['Claude Desktop', '"KOVELA_MCP_TOKEN": "new-token"'],
  ] as const) {
    assistant.token = 'new-token'
    await screen.press(client)
    await screen.press('설정 내용 복사')
    await screen.sees(`${client} 설정을 복사했습니다.`)
    expect(copied(screen)).toContain(part)
  }
  // This program asks for the token and keeps it itself.
  await screen.press('Hermes')
  await screen.press('설정 내용 복사')
  await screen.sees('Hermes 설정을 복사했습니다.')
  expect(copied(screen)).toBe('hermes mcp add kovela --url http://127.0.0.1:47321/mcp')
})

test('nothing is said to be copied when it was not', async () => {
  const screen = await openCard()
  screen.answer({ app: { copyText: refusing('INTERNAL', '클립보드로 복사하지 못했습니다.') } })
  await screen.press('프롬프트 복사')
  await screen.sees('클립보드로 복사하지 못했습니다.')
  screen.answer({ mcp: { connection: refusing('INTERNAL', '키를 읽지 못했습니다') } })
  const before = screen.calls('app.copyText').length
  await screen.press('프롬프트 복사')
  await screen.sees('연결 정보를 가져오지 못했습니다: 키를 읽지 못했습니다')
  expect(screen.calls('app.copyText')).toHaveLength(before)
})

test('the switch tells what has become of the server, and goes back when it could not be saved', async () => {
  const screen = await openCard(false)
  screen.backend.assistant.serverError = '포트 47321을 다른 프로그램이 쓰고 있습니다.'
  await screen.press('AI 연결 사용')
  await screen.sees('연결을 열지 못했습니다: 포트 47321')
  expect(screen.calls('app.setSettings')).toEqual([[{ mcpEnabled: true }]])
  screen.answer({ app: { setSettings: refusing('INTERNAL', '설정을 저장하지 못했습니다.') } })
  await screen.press('AI 연결 사용')
  await screen.sees('설정을 저장하지 못했습니다.')
  await screen.holds(`findControl('AI 연결 사용').checked && !findControl('AI 연결 사용').disabled`)
})

test('only a port that a program may use is saved', async () => {
  const screen = await openCard()
  await screen.press('고급 설정')
  const enter = async (text: string) => {
    await screen.page.evaluate(`findControl('포트').value = '${text}'`)
    await screen.press('변경')
  }
  for (const wrong of ['80', '65536', '1024.5', '']) {
    await enter(wrong)
    await screen.holds(`findControl('포트').value === '47321'`)
  }
  await screen.sees('포트는 1024~65535 사이의 숫자로 입력하세요.')
  await enter('47321')
  await enter('50000')
  await screen.holds(`findControl('주소').value === 'http://127.0.0.1:50000/mcp'`)
  expect(screen.calls('app.setSettings')).toEqual([[{ mcpPort: 50_000 }]])
})

test('a new token is made only when the seller agrees, and stays hidden until asked for', async () => {
  const screen = await openCard()
  const old = screen.backend.assistant.token
  await screen.press('고급 설정')
  screen.agrees = false
  await screen.press('재발급')
  await expect.poll(() => screen.questions.length).toBe(1)
  expect(screen.calls('mcp.regenerateToken')).toEqual([])
  screen.agrees = true
  await screen.press('재발급')
  await screen.sees('새 토큰을 발급했습니다.')
  expect(await valueOf(screen, '토큰')).toContain('(가려짐)')
  await screen.press('보기')
  await screen.holds(`findControl('토큰').value === 'new-${old}'`)
  // Whoever comes back to the page may share the screen.
  await screen.press('주문관리')
  await screen.press('앱 설정')
  await screen.holds(`findControl('토큰').value.includes('(가려짐)')`)
})
