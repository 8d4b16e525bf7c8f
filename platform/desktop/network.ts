import { networkInterfaces } from 'node:os'

/** False when no interface has an address that reaches beyond its own cable. */
export function online(interfaces = networkInterfaces()): boolean {
  return Object.values(interfaces)
    .flat()
    .some((entry) => entry && !entry.internal && !/^(169\.254\.|fe80:)/i.test(entry.address))
}
