import { expect, test } from 'vitest'
import { maskSecrets } from './mask-secrets.ts'

const run = 'a1b2c3d4e5f6a1b2c3d4e5f6a1b2c3d4'
// Takes half a minute when the end of the address is sought from every bracket.
const brackets = `http://host.example/${')'.repeat(200_000)}x`
const query = (mask: (index: number) => unknown) =>
  `http://host.example/?${Array.from({ length: 50_000 }, (_, index) => `key${index}=${mask(index)}`).join('&')}`
const nested = (fields: object) => JSON.stringify({ body: JSON.stringify({ call: JSON.stringify(fields) }) })

test.each([
  ['cookie header', 'Set-Cookie:a=b; c=d\nnext', 'Set-Cookie: ****\nnext'],
  ['an ordinary word before a colon', 'cookies: two', 'cookies: two'],
  [
    'an address with credentials',
    '(see HTTPS://me:pw@Host.example/x?token=t&Token=u&a=1).',
    '(see https://****:****@host.example/x?token=****&Token=****&a=1).',
  ],
  ['the address of a database', 'postgres://me:a:b@db/x, redis://:pw@r', 'postgres://me:****@db/x, redis://:****@r'],
  ['an address without a path', 'http://host.example', 'http://host.example/'],
  ['an address full of brackets', brackets, brackets],
  [
    'an address with the same name several times',
    'http://a/?a=1&token=b&a=2&token=c&b=%20x',
    'http://a/?a=1&token=****&a=2&b=+x',
  ],
  ['an address with a long query', query((index) => index), query(() => '****')],
  ['an address that does not parse', 'http://:x, next', 'http://:x, next'],
  ['a quoted field', String.raw`{"Password" : "a\"b", "n": 1}`, '{"Password" : "****", "n": 1}'],
  ['a quoted field with other quotes', `{'api_key': "it's"}`, `{'api_key': "****"}`],
  ['a bearer header', 'authorization:bearer abc.def', 'Authorization: bearer ****'],
  ['a header without a scheme', 'Authorization: abc', 'Authorization: ****'],
  ['a named secret', 'code: 42, x-api-key=abc;rest', 'code: ****, x-api-key=****;rest'],
  ['a longer word', 'xapikey=abc', 'xapikey=abc'],
  ['a named bearer value', 'token = Bearer abc', 'token = Bearer ****'],
  ['a key by its shape', 'key sk-abcdefghijkl1', 'key sk-****'],
  ['a long run', `digest ${run}`, 'digest a1b****'],
  ['a run joined by _', `x_${run}`, `x_${run}`],
  ['a UUID', '0b0e7c9a-5d3f-4c1e-8a2b-1c2d3e4f5a6b', '0b0e7c9a-5d3f-4c1e-8a2b-1c2d3e4f5a6b'],
  ['variables', 'KESTROVE_API_KEY=ab-cd-12-live DB_PASSWORD="a b"', 'KESTROVE_API_KEY=**** DB_PASSWORD=****'],
  ['other variables', 'PRIMARY_KEY=id TOKENS=3', 'PRIMARY_KEY=id TOKENS=3'],
  ['a key in parts', 'sk-live-Ab12-Cd34-Ef56, sk-abcdefghijkl1-mn', 'sk-****, sk-****'],
  ['a key of a code host', `ghp_${run}abcd, gho_1`, 'ghp****, gho_1'],
  [
    'keys of shops, payments and models',
    `shpat_${run} cs_${run} sk_live_${run} gsk_${run} hf_${run} npm_${run}, npm_config_registry_of_this_user`,
    'shp**** cs_**** sk_**** gsk**** hf_**** npm****, npm_config_registry_of_this_user',
  ],
  ['a key in two halves', `${run}.Ab12Cd34Ef56Gh78, ${run}.tar`, 'a1b****, a1b****.tar'],
  ['a key with signs', `AIzaSy-${run.slice(3)}_a AIza${run}-b, AIzaSyAb`, 'AIz**** AIz****, AIzaSyAb'],
  [
    'the secret of a key',
    'AccessKeySecret=ab12 accessKeySecret: "a b", {"access_key_secret":"a b"}',
    'AccessKeySecret=**** accessKeySecret: ****, {"access_key_secret":"****"}',
  ],
  [
    'the secret key of a cloud',
    'aws_secret_access_key = a/b+c SecretKey: a/b S3_SECRET_KEY=a/b, a secret key opens it',
    'aws_secret_access_key = **** SecretKey: **** S3_SECRET_KEY=****, a secret key opens it',
  ],
  ['a signed token', `eyJhbGciOi.eyJ${run}.Sfl-Kx_w in eyJ.x`, 'eyJ**** in eyJ.x'],
  [
    'a private key',
    '-----BEGIN PRIVATE KEY-----\nab/c\n-----END PRIVATE KEY----- and\n-----BEGIN RSA PRIVATE KEY-----\nab',
    '---**** and\n---****',
  ],
  [
    'JSON in JSON',
    nested({ password: 'a"b\\', n: 1, MY_TOKEN: 'c' }),
    nested({ password: '****', n: 1, MY_TOKEN: '****' }),
  ],
  [
    'values of several words',
    `{ token: 'Bearer a.b', password: "a 'b", code: 1 } DB_PASSWORD='a b' x`,
    '{ token: ****, password: ****, code: **** } DB_PASSWORD=**** x',
  ],
  [
    'a command in JSON',
    JSON.stringify({ command: 'PASSWORD="a b" run "c"' }),
    JSON.stringify({ command: 'PASSWORD=**** run "c"' }),
  ],
  [
    'headers in JSON',
    nested({ cookie: 'a=b; c=d', 'set-cookie': ['a=b; c', 'd=e'], n: 1 }),
    nested({ cookie: '****', 'set-cookie': [], n: 1 }),
  ],
  ['a text that was cut', String.raw`{"body":"{\"token\":\"a b`, String.raw`{"body":"{\"token\":\"****\"`],
  ['nothing', '', ''],
])('%s', { timeout: 5000 }, (_name, text, masked) => {
  expect(maskSecrets(text)).toBe(masked)
})
