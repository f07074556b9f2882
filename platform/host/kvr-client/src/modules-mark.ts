/** By this attribute the page finds the script with all modules that it begins with. */
export const MODULES_MARK = 'data-kvr-modules'
