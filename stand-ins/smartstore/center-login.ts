import { type Call, Refusal, type Site, html, json, redirect, text, withCookies } from '../server'
import type { Channel } from './accounts'
import { CENTER, LOGIN_PAGE } from './hosts'
import { escaped, page } from './page'
import type { Sessions, Visitor } from './sessions'
import type { SourceName, Sources } from './sources'

const loggedOut = () => json({ code: 'UNAUTHORIZED', message: '로그인이 필요합니다.' }, 401)

export function workOf({ session }: Pick<Call<Visitor>, 'session'>) {
  if (!session?.work) throw new Refusal(loggedOut())
  return session.work
}

/** The store in which this browser session works right now. */
export function channelOf(call: Pick<Call<Visitor>, 'session'>) {
  const { channel } = workOf(call)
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

/** Reads the store's name once, like the real page: a later switch of the channel does not show. */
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
    if (session?.work) {
      const name = session.work.channel?.channelName ?? '스토어 없음'
      return html(homePage(name, sources.version('app'), pages.askBeforeLeaving))
    }
    if (!session?.account) return redirect(LOGIN_PAGE)
    const { work, cookie } = sessions.beginWork(session.account)
    const name = work.channel?.channelName ?? '스토어 없음'
    return withCookies(html(homePage(name, sources.version('app'), pages.askBeforeLeaving)), cookie)
  })

  center.on('GET /o/v3/n/sale/delivery', ({ session }) => {
    const channel = session?.work?.channel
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
    session?.work
      ? html(page('고객문의', `<h1>고객문의</h1><script>${sources.text('customerInquiry')}</script>`))
      : redirect(LOGIN_PAGE),
  )

  center.on('GET /api/login/init', ({ session, cookies }) => {
    if (session?.work) return json({ loginId: session.work.account.naverId, stateName: 'home' })
    if (!session?.account || sessions.holdsEndedWork(cookies)) return loggedOut()
    const { work, cookie } = sessions.beginWork(session.account)
    return withCookies(json({ loginId: work.account.naverId, stateName: 'home' }), cookie)
  })

  center.on('GET /api/v1/sellers/auths/front-access-control', (call) =>
    json({ accessible: true, loginId: workOf(call).account.naverId }),
  )

  center.on('GET /api/login/channels', (call) => json(workOf(call).account.channels.map(listed)))

  center.on('POST /api/login/change-channel', (call) => {
    const work = workOf(call)
    const { roleNo, channelNo, url } = call.query
    const channel = work.account.channels.find(
      (other) => String(other.roleNo) === roleNo && String(other.channelNo) === channelNo,
    )
    if (!channel || !url?.startsWith(`${CENTER}/`)) {
      return json({ code: 'BAD_REQUEST', message: '선택할 수 없는 스토어입니다.' }, 400)
    }
    work.channel = channel
    return json({ redirectUrl: url })
  })
  return pages
}
