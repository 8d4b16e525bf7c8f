// Plain JavaScript, because the driver's types for these inner modules do not match its public ones.

/** Importing only this module takes a moment; importing the whole driver takes longer than starting the browser. */
export async function connect(transport, timeout) {
  const { Connection } = await import('puppeteer-core/internal/cdp/Connection.js')
  return new Connection('', transport, 0, timeout)
}

export async function drive(connection) {
  const { CdpBrowser } = await import('puppeteer-core/internal/cdp/Browser.js')
  // oxlint-disable-next-line no-underscore-dangle -- the way to a driver on a connection that stands already
  const browser = await CdpBrowser._create(connection, [], false, null)
  // By default the driver resumes every new page before we have prepared it.
  const leave = { autoAttach: false, waitForDebuggerOnStart: false, flatten: true }
  await connection.send('Target.setAutoAttach', leave)
  return browser
}
