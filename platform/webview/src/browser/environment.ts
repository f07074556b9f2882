const CREDENTIAL = /TOKEN|SECRET|PASSW|PASSPHRASE|CREDENTIAL|API_?KEY|ACCESS_?KEY|PRIVATE_?KEY|_(KEY|AUTH|PASS|PAT)$/i
const ADDRESS_WITH_PASSWORD = /:\/\/[^/\s]*:[^/\s]*@/

/** What the browser inherits. Its crash dumps hold all of it, so none of it may be a credential. */
export function browserEnvironment(environment: NodeJS.ProcessEnv, platform: NodeJS.Platform): NodeJS.ProcessEnv {
  const inherited = Object.entries(environment).filter(
    ([name, value]) => !CREDENTIAL.test(name) && !ADDRESS_WITH_PASSWORD.test(value ?? ''),
  )
  return { ...Object.fromEntries(inherited), ...(platform === 'linux' && readableNames(environment)) }
}

/** Files have names of UTF-8 whatever the locale says, and the browser would lose all others than those in English. */
function readableNames({ LC_ALL, LC_CTYPE, LANG }: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  if (/utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '')) return {}
  // The first one would have the last word on letters too.
  return { LC_ALL: undefined, LANG: LC_ALL || LANG, LC_CTYPE: 'C.UTF-8' }
}
