/** Width times height, as the head of the file tells it: 0 for an unknown format. Decoding only to learn it takes gigabytes. */
export function pixelsIn(bytes: Uint8Array): number {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  try {
    switch (view.getUint16(0)) {
      case 0x8950: // PNG
        return view.getUint32(16) * view.getUint32(20)
      case 0x4749: // GIF
        return view.getUint16(6, true) * view.getUint16(8, true)
      case 0x5249: // WebP
        return pixelsInWebp(view)
      case 0xffd8:
        return pixelsInJpeg(view)
      default:
        return 0
    }
  } catch {
    // It ends before that.
    return 0
  }
}

/** Each part tells its length. The one that begins a frame has the size. */
function pixelsInJpeg(view: DataView): number {
  const withoutFrame = [0xc4, 0xc8, 0xcc]
  let at = 2
  for (;;) {
    const marker = view.getUint8(at + 1)
    if (marker >= 0xc0 && marker <= 0xcf && !withoutFrame.includes(marker)) {
      return view.getUint16(at + 5) * view.getUint16(at + 7)
    }
    // Any number of filling bytes may stand before a marker.
    at += marker === 0xff ? 1 : 2 + view.getUint16(at + 2)
  }
}

function pixelsInWebp(view: DataView): number {
  const low14 = 0x3fff
  switch (view.getUint8(15)) {
    case 0x58: // VP8X
      return ((view.getUint32(24, true) & 0xffffff) + 1) * ((view.getUint32(26, true) >>> 8) + 1)
    case 0x4c: {
      // VP8L
      const sides = view.getUint32(21, true)
      return ((sides & low14) + 1) * (((sides >>> 14) & low14) + 1)
    }
    default:
      return (view.getUint16(26, true) & low14) * (view.getUint16(28, true) & low14)
  }
}
