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
  const plain = picture({ width: 640, height: 640 })
  site.on('GET /:name', ({ params: { name = '' } }) => {
    const drawing = drawings.get(name)
    return { status: 200, headers: { 'content-type': 'image/png' }, body: drawing ? picture(drawing) : plain }
  })
  return { site, drawings }
}
