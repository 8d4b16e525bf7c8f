const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'Macintosh; Intel Mac OS X 10_15_7',
  win32: 'Windows NT 10.0; Win64; x64',
}

/** The user agent of an ordinary Chrome. Some marketplaces refuse any other browser. */
export const buildRealChromeUA = (platform: NodeJS.Platform) => (browserVersion: string) =>
  `Mozilla/5.0 (${SYSTEMS[platform] ?? 'X11; Linux x86_64'}) AppleWebKit/537.36 (KHTML, like Gecko) ` +
  `Chrome/${browserVersion} Safari/537.36`
