import { randomUUID } from 'node:crypto'
import { Site, json, text } from '../server'
import { type OwnerclanLogin, doriOwnerclan, hanaOwnerclan } from '../seed'

interface AuthRequest {
  service: string
  userType: string
  username: string
  password: string
}

/** The supplier's sign-in, which returns the token as plain text. */
export function standInOwnerclan(logins: readonly OwnerclanLogin[] = [hanaOwnerclan, doriOwnerclan]) {
  const accounts = new Map(logins.map(({ userName, password }) => [userName, password]))
  const auth = new Site('auth.ownerclan.com')

  auth.on<AuthRequest>('POST /auth', ({ body: { service, userType, username, password } }) => {
    const known = service === 'ownerclan' && userType === 'seller' && accounts.get(username) === password
    if (!known || password === undefined)
      return json({ message: '아이디 또는 비밀번호가 맞지 않습니다.' }, 401)
    return text(randomUUID())
  })

  auth.event('change-password', {
    title: 'A seller changes the password at OwnerClan',
    fields: ['userName', 'password'],
    run({ userName = '', password = '' }) {
      if (accounts.has(userName)) accounts.set(userName, password)
    },
  })

  return { sites: [auth], auth, accounts }
}
