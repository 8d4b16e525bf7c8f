import { centerCouriers } from './center-couriers'

/** Couriers that the supplier calls by another name than the center does. */
const ownerclanNames = new Map([
  ['(주)엠티인터내셔널', 'MTINTER'],
  ['더바오', 'THEBAO'],
  ['범한판토스', 'PANTOS'],
  ['에이스물류', 'VENDORPIA'],
  ['초록마을', 'CHOROC'],
  ['큐익스프레스', 'QXPRESS'],
  ['해외기타택', 'CH1'],
])

/** Returns the center's code for a courier's exact name or code, or "UNKNOWN". It never guesses. */
export function getShippingCompanyCode(name: string): string {
  const courier = centerCouriers.find((known) => known.name === name || known.code === name)
  return courier?.code ?? ownerclanNames.get(name) ?? 'UNKNOWN'
}

/** What the names of one courier have in common, however a marketplace writes them. */
export const courierKey = (name: string): string =>
  name
    .normalize('NFKC')
    .toLowerCase()
    .replaceAll(/\(주\)|주식회사|[\s()[\]._/-]/g, '')
