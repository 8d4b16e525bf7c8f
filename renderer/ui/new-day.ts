import { MINUTE } from '../../shared/base/time'

/** Calls `redraw` when a new day has begun, for texts such as "tomorrow". Stops once `isNeeded` returns false. */
export function onNewDay(isNeeded: () => boolean, redraw: () => void) {
  let day = new Date().toDateString()
  // Polls, because a timer until midnight would stand still while the computer sleeps.
  const look = setInterval(() => {
    const today = new Date().toDateString()
    if (!isNeeded()) clearInterval(look)
    else if (today !== day) redraw()
    day = today
  }, MINUTE)
}
