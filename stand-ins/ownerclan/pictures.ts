import { type Drawing, picture } from '../picture'
import { Site } from '../server'

/**
 * The supplier's pictures, one for every name. Tests draw them differently:
 *
 *     pictures.drawings.set('W000001-1.jpg', { width: 900, height: 300 })
 */
export function pictureSite() {
  const site = new Site('image.ownerclan.example')
  const drawings = new Map<string, Drawing>()
  // Drawn when it is first asked for: that takes longer than most tests, and few need it.
  let plain: Buffer | undefined
  site.on('GET /:name', ({ params: { name = '' } }) => {
    const drawing = drawings.get(name)
    const body = drawing ? picture(drawing) : (plain ??= picture({ width: 640, height: 640 }))
    return { status: 200, headers: { 'content-type': 'image/png' }, body }
  })
  return { site, drawings }
}
