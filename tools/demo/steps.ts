import type { Application, LaunchOptions } from '../application'
import type { StandIns } from './stand-ins'

/** What the steps of the demo share. Each step finds the application as the one before left it. */
export interface Demo {
  standIns: StandIns
  application: Application
  /** Quits the application and starts it again on the same data. */
  restart: () => Promise<void>
  /** A further computer: the same account, a data folder of its own. The demo ends it. */
  launch: (name: string, options?: Partial<LaunchOptions>) => Application
  /** Takes a picture of the application's page, or of that on a further computer. */
  picture: (name: string, application?: Application) => Promise<void>
}

export interface Step {
  name: string
  /** Throws where it does not hold; answers the figure to show. */
  run(demo: Demo): Promise<string | number>
}
