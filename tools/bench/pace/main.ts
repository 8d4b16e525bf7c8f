import { format } from 'node:util'
import { ownTime } from '../../simulated/own-time'

// `npm run bench -- pace` runs this as a process of its own, because its time is simulated.

const time = ownTime(Date.UTC(2027, 0, 4, 1))
const say = console.log
for (const level of ['log', 'info', 'warn', 'error'] as const) {
  console[level] = (...words: unknown[]) =>
    process.env.PACE_LOG &&
    process.stderr.write(`${new Date(time.now()).toISOString().slice(11, 19)} ${format(...words)}\n`)
}

const measure = {
  pace: async () => (await import('./measure-pace')).measurePace(time),
  busiest: async () => (await import('./measure-busiest')).measureBusiest(time),
}
for (const figure of await measure[process.argv[2] === 'busiest' ? 'busiest' : 'pace']()) {
  say(JSON.stringify(figure))
}
process.exit()
