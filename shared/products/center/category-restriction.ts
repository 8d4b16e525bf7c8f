/** What the SmartStore center says about new products of a category. */
export interface CategoryRestriction {
  /** What it demands of each product, such as `CHILD_CERTIFICATION` or `UNIT_PRICE`. */
  exceptionalCategoryTypes?: readonly string[]
  /** Permissions that a store needs for it. */
  registAuthCategoryTypes?: readonly string[]
  /** It takes no new products. */
  restrictProductRegist?: boolean
}
