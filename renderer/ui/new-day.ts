import { MINUTE } from '../../shared/base/time'

/** For what is told in days: calls this once a new one has begun, as long as somebody needs it. */
export function onNewDay(isNeeded: () => boolean, redraw: () => void) {
  let day = new Date().toDateString()
  // Looked at again and again: a timer until midnight would stand still while the computer sleeps.
  const look = setInterval(() => {
    const today = new Date().toDateString()
    if (!isNeeded()) clearInterval(look)
    else if (today !== day) redraw()
    day = today
  }, MINUTE)
}
