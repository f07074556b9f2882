/**
 * Holds the request paths for picking a directory and validating one.
 */
export const DESKTOP_DIRECTORY_PICKER_PATH = '/_kvr/desktop/pick-directory'
export const DESKTOP_DIRECTORY_VALIDATOR_PATH = '/_kvr/desktop/validate-directory'
