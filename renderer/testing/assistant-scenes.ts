import { someBackend } from './fake-backend'
import type { Scene } from './scenes'
import type { Screen } from './screen'

async function openConnection(screen: Screen) {
  await screen.press('앱 설정')
  await screen.sees('외부 연동')
  await screen.page.evaluate(`document.querySelector('.connection-card').scrollIntoView()`)
}

export const assistantScenes: Scene[] = [
  {
    name: 'ai-connection-off',
    async go(screen) {
      await openConnection(screen)
      await screen.sees('꺼져 있어요')
    },
  },
  {
    name: 'ai-connection',
    options: () => {
      const backend = someBackend()
      backend.settings.mcpEnabled = true
      backend.assistant.tokenPersistent = false
      return { backend }
    },
    async go(screen) {
      await openConnection(screen)
      await screen.sees('✓ AI 연결 가능')
      await screen.press('직접 설정하기 (AI별)')
      await screen.press('고급 설정')
      await screen.page.evaluate(`document.querySelector('.connection-card details').scrollIntoView()`)
    },
  },
]
