import type { Application, LaunchOptions } from '../application'
import type { Shop } from './shop'

/** What the steps of the road share. Each step finds the application as the one before left it. */
export interface Road {
  shop: Shop
  application: Application
  /** Quits the application and starts it again on the same data. */
  restart: () => Promise<void>
  /** A further computer: the same account, a data folder of its own. The road ends it. */
  launch: (name: string, options?: Partial<LaunchOptions>) => Application
  /** Takes a picture of the application's page, or of that on a further computer. */
  picture: (name: string, application?: Application) => Promise<void>
}

export interface Step {
  name: string
  /** Throws where it does not hold; answers the figure to show. */
  walk(road: Road): Promise<string | number>
}
