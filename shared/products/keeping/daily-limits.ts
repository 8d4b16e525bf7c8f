/** How many products the application registers in one store within 24 hours: more would get its account blocked. */
export const TOSS_DAILY_LIMIT = 700
export const ST11_DAILY_LIMIT = 500
