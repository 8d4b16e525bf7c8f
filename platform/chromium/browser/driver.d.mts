import type { Browser, Connection, ConnectionTransport } from 'puppeteer-core'

/** Opens the protocol connection on this transport. Commands fail after `timeout` milliseconds. */
export function connect(transport: ConnectionTransport, timeout: number): Promise<Connection>

/** Gives the driver its full view of the browser. */
export function drive(connection: Connection): Promise<Browser>
