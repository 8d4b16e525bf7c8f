import { type Call, Refusal, type Site, html, json, redirect, text, withCookies } from '../server'
import type { Channel } from './accounts'
import { CENTER, LOGIN_PAGE } from './hosts'
import { escaped, page } from './page'
import type { Sessions, Visitor } from './sessions'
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

const listed = (channel: Channel) => ({
  accountId: channel.accountId,
  accountNo: channel.accountNo,
  roleNo: channel.roleNo,
  channelNo: channel.channelNo,
  channelName: channel.channelName,
  roleGroupType: channel.roleGroupType,
  accountStatusType: channel.accountStatusType,
})

/** Like the real page it shows the store that was selected when it loaded, also after a change of the channel. */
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
      ${asksBeforeLeaving ? `addEventListener('beforeunload', (event) => event.preventDefault())` : ''}
    </script>`,
  )

/** Pages, login state and channels of the center. */
export function centerLogin(center: Site<Visitor>, sessions: Sessions, sources: Sources) {
  const pages = { askBeforeLeaving: false }

  center.on('GET /', ({ session }) => {
    if (session?.center) {
      const name = session.center.channel?.channelName ?? '스토어 없음'
      return html(homePage(name, sources.version('app'), pages.askBeforeLeaving))
    }
    if (!session?.account) return redirect(LOGIN_PAGE)
    const { center: begun, cookie } = sessions.beginCenterSession(session.account)
    const name = begun.channel?.channelName ?? '스토어 없음'
    return withCookies(html(homePage(name, sources.version('app'), pages.askBeforeLeaving)), cookie)
  })

  center.on('GET /o/v3/n/sale/delivery', ({ session }) => {
    const channel = session?.center?.channel
    if (!channel) return redirect(LOGIN_PAGE)
    const state = JSON.stringify({ merchantNo: channel.merchantNo, serviceType: 'MP' })
    const carried = channel.stateAsText ? `JSON.parse(${JSON.stringify(state)})` : state
    const script = (name: SourceName) =>
      `<script src="/s/${name}.bundle.js?${sources.version(name)}"></script>`
    return html(
      page(
        '발송관리',
        `<h1>발송관리</h1><script>window.__STATE__ = ${carried}</script>
        ${script('common')}${script('nsale')}${script('order')}`,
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

  center.on('GET /api/login/init', ({ session, cookies }) => {
    if (session?.center) return json({ loginId: session.center.account.naverId, stateName: 'home' })
    if (!session?.account || sessions.hasEndedCenterSession(cookies)) return loggedOut()
    const { center: begun, cookie } = sessions.beginCenterSession(session.account)
    return withCookies(json({ loginId: begun.account.naverId, stateName: 'home' }), cookie)
  })

  center.on('GET /api/v1/sellers/auths/front-access-control', (call) =>
    json({ accessible: true, loginId: centerSessionOf(call).account.naverId }),
  )

  center.on('GET /api/login/channels', (call) => json(centerSessionOf(call).account.channels.map(listed)))

  center.on('POST /api/login/change-channel', (call) => {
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
