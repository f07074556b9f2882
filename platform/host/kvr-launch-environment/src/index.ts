import type {} from '@kestrove-ai/ravlin'

/** Variables of one launch, from the strongest source that sets them. */
export interface LayeredEnvironment {
  /** With a `source`, what that one says. */
  get(name: string, source?: string): { value: string; source: string } | undefined
}

/** The service under which a launch offers its environment to plugins. */
export const KVR_LAUNCH_ENVIRONMENT_KEY = 'launchEnvironment'

declare module '@kestrove-ai/ravlin' {
  interface Services {
    launchEnvironment: LayeredEnvironment
  }
}
