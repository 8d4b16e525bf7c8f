import type { KovelaBridge } from '../shared/bridge-contract'

declare global {
  interface Window {
    /** The only way out of this page. */
    readonly kovela: KovelaBridge
  }
}

const title = document.createElement('h1')
title.textContent = '코벨라'
const state = document.createElement('p')
state.role = 'status'
state.textContent = '앱에 연결하는 중…'
document.body.append(title, state)
void showConnection()

async function showConnection() {
  try {
    // Any answer will do: it has been to the main process and back.
    await window.kovela.kakao.status()
    state.textContent = '앱에 연결되었습니다.'
  } catch {
    state.textContent = '앱에 연결하지 못했습니다.'
  }
}
