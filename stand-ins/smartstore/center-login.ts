import { type Call, Refusal, type Site, html, json, redirect, text, withCookies } from '../server'
import type { Channel } from './accounts'
import { PAGE_DATA, accepts, badRequest, holds, sends } from './demands'
import { CENTER, LOGIN_PAGE } from './hosts'
import { escaped, page } from '../page'
import type { CenterSession, Sessions, Visitor } from './sessions'
import type { SourceName, Sources } from './sources'

const loggedOut = () => json({ code: 'UNAUTHORIZED', message: '로그인이 필요합니다.' }, 401)

export function centerSessionOf({ session }: Pick<Call<Visitor>, 'session'>) {
  if (!session?.center) throw new Refusal(loggedOut())
  return session.center
}

/** The store that is selected in this browser session. */
export function channelOf(call: Pick<Call<Visitor>, 'session'>) {
  const { channel } = centerSessionOf(call)
  if (!channel) throw new Refusal(json({ code: 'NO_CHANNEL', message: '선택된 스토어가 없습니다.' }, 403))
  return channel
}

const nameOf = ({ channel }: CenterSession) => channel?.channelName ?? '스토어 없음'

const listed = (channel: Channel) => ({
  accountId: channel.accountId,
  accountNo: channel.accountNo,
  roleNo: channel.roleNo,
  channelNo: channel.channelNo,
  channelName: channel.channelName,
  roleGroupType: channel.roleGroupType,
  accountStatusType: channel.accountStatusType,
})

const INIT = { needLoginInfoForAngular: 'true', stateName: 'home' }
const ACCESS = { type: 'PATH', identity: '/mg/dashboard', needLoginInfo: 'true' }

/**
 * Like the real page it shows the store that was selected when it loaded, also after a change of the channel. Its script
 * begins the session where there is none.
 */
const homePage = (channelName: string, version: string, asksBeforeLeaving: boolean) =>
  page(
    '스마트스토어센터',
    `<h1>${escaped(channelName)}</h1><p id="place"></p>
    <script src="/app.js?${version}"></script>
    <script>
      const arrive = () => {
        if (location.hash === '#/login-callback') location.replace('#/home/dashboard')
        document.querySelector('#place').textContent = location.hash
      }
      addEventListener('hashchange', arrive)
      arrive()
      fetch('/api/login/init?${new URLSearchParams(INIT)}', { headers: { accept: 'application/json' } })
        .then((answer) => answer.json())
        .then(({ channelName = '' }) => { document.querySelector('h1').textContent ||= channelName })
        .catch(() => {})
      ${asksBeforeLeaving ? `addEventListener('beforeunload', (event) => event.preventDefault())` : ''}
    </script>`,
  )

/** Pages, login state and channels of the center. */
export function centerLogin(center: Site<Visitor>, sessions: Sessions, sources: Sources) {
  const pages = {
    askBeforeLeaving: false,
    /** Number of requests that the delivery page sends by itself after it has loaded. */
    ownRequests: 3,
  }

  center.on('GET /', (call) => {
    const { session } = call
    if (!session?.center && !session?.account) return redirect(LOGIN_PAGE)
    const name = session.center ? nameOf(session.center) : ''
    const shown = html(homePage(name, sources.version('app'), pages.askBeforeLeaving))
    return sessions.hasEndedCenterSession(call) ? withCookies(shown, sessions.endedCookie()) : shown
  })

  center.on(`GET ${PAGE_DATA}:name`, () => json({}))

  center.on('GET /o/v3/n/sale/delivery', (call) => {
    accepts(call, 'text/html')
    const channel = call.session?.center?.channel
    if (!channel) return redirect(LOGIN_PAGE)
    const state = JSON.stringify({ merchantNo: channel.merchantNo, serviceType: 'MP' })
    const carried = channel.stateAsText ? `JSON.parse(${JSON.stringify(state)})` : state
    const script = (name: SourceName) =>
      `<script src="/s/${name}.bundle.js?${sources.version(name)}"></script>`
    return html(
      page(
        '발송관리',
        `<h1>발송관리</h1><script>window.__STATE__ = ${carried}</script>
        ${script('common')}${script('nsale')}${script('order')}
        <script>
          function askForItself(count) {
            while (count-- > 0) fetch('${PAGE_DATA}' + count).catch(() => {})
          }
          addEventListener('load', () => setTimeout(askForItself, 50, ${pages.ownRequests}))
        </script>`,
      ),
    )
  })

  const script = (name: SourceName) => () => text(sources.text(name), 200, 'text/javascript; charset=utf-8')
  center.on('GET /app.js', script('app'))
  center.on('GET /s/common.bundle.js', script('common'))
  center.on('GET /s/nsale.bundle.js', script('nsale'))
  center.on('GET /s/order.bundle.js', script('order'))
  center.on('GET /u/customerInquiry', ({ session }) =>
    session?.center
      ? html(page('고객문의', `<h1>고객문의</h1><script>${sources.text('customerInquiry')}</script>`))
      : redirect(LOGIN_PAGE),
  )

  center.on('GET /api/login/init', (call) => {
    holds(call.query, INIT)
    const { session } = call
    const welcome = (begun: CenterSession) =>
      json({ loginId: begun.account.naverId, stateName: 'home', channelName: nameOf(begun) })
    if (session?.center) return welcome(session.center)
    if (!session?.account || sessions.hasEndedCenterSession(call)) return loggedOut()
    const { center: begun, cookie } = sessions.beginCenterSession(session.account)
    return withCookies(welcome(begun), cookie)
  })

  center.on('GET /api/v1/sellers/auths/front-access-control', (call) => {
    holds(call.query, ACCESS)
    return json({ accessible: true, loginId: centerSessionOf(call).account.naverId })
  })

  center.on('GET /api/login/channels', (call) => {
    return json(centerSessionOf(call).account.channels.map(listed))
  })

  center.on('POST /api/login/change-channel', (call) => {
    sends(call)
    if (call.bytes.length === 0) throw badRequest('요청 내용이 없습니다.')
    const session = centerSessionOf(call)
    const { roleNo, channelNo, url } = call.query
    const channel = session.account.channels.find(
      (other) => String(other.roleNo) === roleNo && String(other.channelNo) === channelNo,
    )
    if (!channel || !url?.startsWith(`${CENTER}/`)) {
      return json({ code: 'BAD_REQUEST', message: '선택할 수 없는 스토어입니다.' }, 400)
    }
    session.channel = channel
    return json({ redirectUrl: url })
  })
  return pages
}
