/** Ids of SmartStore categories. The list is not complete: for other categories the language model is asked. */
export const YEAR_ROUND_CATEGORY_IDS =
  '50000216 50000221 50000223 50000233 50000234 50020679 50020740 50020939'
