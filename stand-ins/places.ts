/** Made-up addresses, for the buyers and sellers. */
export const places = [
  { road: '가온특별시 나래구 다솜로 12', parcel: '가온특별시 나래구 다솜동 101-4', zip: '99001' },
  { road: '가온특별시 나래구 미리내길 7', parcel: '가온특별시 나래구 미리내동 33', zip: '99004' },
  { road: '가온특별시 단미구 한울대로 218', parcel: '가온특별시 단미구 한울동 870-2', zip: '99017' },
  { road: '가온특별시 단미구 여울로9길 31', parcel: '가온특별시 단미구 여울동 55-19', zip: '99021' },
  { road: '누리광역시 라온구 별하로 140', parcel: '누리광역시 라온구 별하동 402', zip: '99208' },
  { road: '누리광역시 라온구 별하로 176', parcel: '누리광역시 라온구 별하동 417-1', zip: '99209' },
  { road: '누리광역시 새솔구 꽃잠길 25-3', parcel: '누리광역시 새솔구 꽃잠동 12-8', zip: '99230' },
  { road: '해온도 도담시 아라중앙로 64', parcel: '해온도 도담시 아라동 771', zip: '99411' },
  { road: '해온도 도담시 윤슬로 302', parcel: '해온도 도담시 윤슬동 1204-6', zip: '99415' },
  { road: '해온도 모꼬지군 나린읍 시나브로길 88', parcel: '해온도 모꼬지군 나린읍 시나리 216', zip: '99462' },
  { road: '달빛도 이든시 포롱로 51', parcel: '달빛도 이든시 포롱동 90-11', zip: '99603' },
  { road: '달빛도 이든시 그린나래로 19', parcel: '달빛도 이든시 나래동 8-1', zip: '99607' },
] as const

export const placesNamed = (words: string) =>
  places.filter(({ road, parcel }) =>
    words.split(/\s+/).every((word) => road.includes(word) || parcel.includes(word)),
  )
