/** The parts of a picture's address. Undefined when it is none. */
export function imageParts(address: string): { site: string; path: string } | undefined {
  const [, site, path] = /^([a-z][a-z0-9+.-]*:\/\/[^/?#\s]+)([^?#]*)/i.exec(address.trim()) ?? []
  return site === undefined || path === undefined ? undefined : { site, path }
}
