// Plain JavaScript, because the driver's typings of its single parts do not fit those of the whole.

/** This part of the driver loads in a moment; the whole would take longer than the browser's start. */
export async function connect(transport, timeout) {
  const { Connection } = await import('puppeteer-core/internal/cdp/Connection.js')
  return new Connection('', transport, 0, timeout)
}

export async function drive(connection) {
  const { CdpBrowser } = await import('puppeteer-core/internal/cdp/Browser.js')
  // oxlint-disable-next-line no-underscore-dangle -- the way to a driver on a connection that stands already
  const browser = await CdpBrowser._create(connection, [], false, null)
  // It would let every new page begin before we have prepared it.
  const leave = { autoAttach: false, waitForDebuggerOnStart: false, flatten: true }
  await connection.send('Target.setAutoAttach', leave)
  return browser
}
