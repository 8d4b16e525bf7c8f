import { drawing, shape } from '../ui/icons'

/** Two strokes that meet at the stem of a letter. */
export const logo = (): SVGSVGElement =>
  drawing(
    'logo',
    32,
    shape('rect', { width: '32', height: '32', rx: '7' }),
    shape('path', { d: 'M10.5 8v16M22 8l-9 8 9.5 8' }),
  )
