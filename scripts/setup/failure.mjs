/** npm has the first words for whatever keeps it from an answer. */
const NETWORK = /request to \S+ failed|trying to fetch|\bnetwork\b|E\w*TIMED?OUT|ECONNRESET/

const ADVICE = [
  [/ENOSPC|EDQUOT/, 'The disk is full: 1.5 GB must be free. Make room and try again.'],
  [
    /EACCES|EPERM|EROFS/,
    'Your account may not write to what is named above. Give it the right to, and try again.',
  ],
  [NETWORK, 'The packages could not be fetched. Check the network connection and try again.'],
]

export function isNetworkFailure(output) {
  return NETWORK.test(output)
}

/** Prints what a program or Node said, and what the person can do about it. */
export function failBecause(output) {
  const advice = ADVICE.find(([sign]) => sign.test(output))?.[1]
  fail([output.trim(), advice ?? 'Brivalto could not be set up.'].join('\n'))
}

export function fail(message) {
  console.error(message)
  process.exit(1)
}
