import { expect, test } from 'vitest'
import { fakeLoginWindow } from './fake-login-window'
import { LoginStage } from './login-stage'

test('a login that needs the seller waits until no other one is before them', () => {
  const stage = new LoginStage()
  const shown: string[] = []
  const login = (name: string) => {
    const { window } = fakeLoginWindow()
    return { window, show: () => void shown.push(name) }
  }
  const [first, second, third, asked] = [login('first'), login('second'), login('third'), login('asked')]
  stage.offer(first)
  stage.offer(second)
  stage.offer(third)
  stage.take(asked)
  asked.window.close()
  expect(shown).toEqual(['first', 'asked'])
  // It has ended by itself, in the background.
  second.window.close()
  first.window.close()
  expect(shown).toEqual(['first', 'asked', 'third'])
})
