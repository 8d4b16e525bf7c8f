/** What the SmartStore center says about new products of a category. */
export interface CategoryRestriction {
  /** Certificates from which products of the category are not exempt, such as `CHILD_CERTIFICATION`. */
  exceptionalCategoryTypes?: readonly string[]
  /** Permissions that a store needs for it. */
  registAuthCategoryTypes?: readonly string[]
  /** It takes no new products. */
  restrictProductRegist?: boolean
}
