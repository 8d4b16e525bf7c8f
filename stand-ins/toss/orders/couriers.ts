/** Toss writes some names in its own way. The codes are those of the order book. */
export const couriers = [
  { id: 1, code: 'CJGLS', name: 'CJ 대한통운(주)' },
  { id: 2, code: 'HYUNDAI', name: '롯데택배' },
  { id: 3, code: 'HANJIN', name: '한진택배' },
  { id: 4, code: 'KGB', name: '로젠 택배' },
  { id: 5, code: 'EPOST', name: '우체국택배' },
] as const

export const courierOf = (code: string | undefined) => couriers.find((courier) => courier.code === code)
