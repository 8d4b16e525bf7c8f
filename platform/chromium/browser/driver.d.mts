import type { Browser, Connection, ConnectionTransport } from 'puppeteer-core'

/** Speaks to a browser over this transport. Commands end after `timeout` milliseconds. */
export function connect(transport: ConnectionTransport, timeout: number): Promise<Connection>

/** The driver's whole view of that browser. */
export function drive(connection: Connection): Promise<Browser>
