/** Whether a host or a cookie's domain is this domain or one of its subdomains. */
export const isWithin = (host: string, parent: string): boolean =>
  host === parent || host.endsWith(`.${parent}`)

/** The parts of an address. All are empty when the text is no address. */
export const addressOf = (url: string): Pick<URL, 'protocol' | 'hostname' | 'pathname'> =>
  URL.canParse(url) ? new URL(url) : { protocol: '', hostname: '', pathname: '' }
