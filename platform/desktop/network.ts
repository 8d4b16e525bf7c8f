import { networkInterfaces } from 'node:os'

/** Returns false when no network interface has an address that reaches beyond the local link. */
export function online(interfaces = networkInterfaces()): boolean {
  return Object.values(interfaces)
    .flat()
    .some((entry) => entry && !entry.internal && !/^(169\.254\.|fe80:)/i.test(entry.address))
}
