import type { BrowserFault, FailedBrowser } from '../../../platform/failed-browser'

const reasons: Record<BrowserFault, string> = {
  old: '버전이 너무 낮습니다. 브라우저를 업데이트해 주세요.',
  forbidden:
    '이 컴퓨터의 정책(RemoteDebuggingAllowed)이 막고 있습니다. 컴퓨터 관리자에게 허용해 달라고 하세요.',
  'no-access':
    '코벨라의 폴더를 열 수 없습니다. 스토어(Snap)로 설치한 브라우저라면 Chrome을 따로 설치해 주세요.',
  silent: '실행했지만 응답하지 않습니다. 보안 프로그램이나 회사 정책이 막고 있을 수 있습니다.',
  ended: '실행하자마자 종료되었습니다. 브라우저를 직접 열어 보고, 열리지 않으면 다시 설치해 주세요.',
}

/** Says for each browser why the application can't use it. Empty when none was tried. */
export const explainFailedBrowsers = (browsers: readonly FailedBrowser[]): string =>
  browsers
    .map(({ name, version, fault }) => `· ${[name, version].filter(Boolean).join(' ')}: ${reasons[fault]}`)
    .join('\n')
