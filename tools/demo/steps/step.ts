import type { Application, LaunchOptions } from '../../application'
import type { StandIns } from '../stand-ins'

/** What the steps of the demo share. Each step finds the application as the one before left it. */
export interface Demo {
  standIns: StandIns
  application: Application
  /** Quits the application and starts it again on the same data. */
  restart: () => Promise<void>
  /** Starts the application as on another computer, with a data folder of its own. It is quit at the end. */
  launch: (name: string, options?: Partial<LaunchOptions>) => Application
  /** Saves a picture of the application's page; `application` names one on another computer. */
  picture: (name: string, application?: Application) => Promise<void>
}

export interface Step {
  name: string
  /** Throws when it fails; returns what to print behind its name. */
  run(demo: Demo): Promise<string | number>
}
