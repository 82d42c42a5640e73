const PETALS = ['#ff9eb5', '#c3a6ff', '#9fd8ff', '#ffb27d']
const FLOWER = `<svg viewBox="-50 -50 100 100" aria-hidden="true">
  ${[0, 72, 144, 216, 288].map((turn) => `<ellipse rx="17" ry="27" cy="-23" transform="rotate(${turn})" />`).join('')}
  <circle r="12" />
</svg>`

const garden = document.querySelector('.garden')
const status = document.querySelector('.status')
const next = document.querySelector('.next')

let level = 1
let size, start, beds, moves

/** Gardens grow to six rows; later ones are more tangled. */
function plant() {
  size = Math.min(6, 2 + level)
  beds = Array(size * size).fill(true)
  // Going back from a garden in bloom makes sure that every garden can be solved.
  for (let step = 0; step < level + 2 || isInBloom(); step++) touch(Math.floor(Math.random() * beds.length))
  start = [...beds]
  build()
  begin()
}

function begin() {
  beds = [...start]
  moves = 0
  show()
}

/** A bud and those beside it open or close together. */
function touch(index) {
  const row = Math.floor(index / size)
  const column = index % size
  for (const [y, x] of [
    [row, column],
    [row - 1, column],
    [row + 1, column],
    [row, column - 1],
    [row, column + 1],
  ]) {
    if (y >= 0 && y < size && x >= 0 && x < size) beds[y * size + x] = !beds[y * size + x]
  }
}

function isInBloom() {
  return beds.every(Boolean)
}

function build() {
  garden.style.setProperty('--size', size)
  garden.replaceChildren(
    ...beds.map((_, index) => {
      const bed = document.createElement('button')
      bed.className = 'bed'
      bed.innerHTML = FLOWER
      bed.style.setProperty('--petal', PETALS[(index + Math.floor(index / size)) % PETALS.length])
      bed.ariaLabel = `Row ${Math.floor(index / size) + 1}, flower ${(index % size) + 1}`
      bed.addEventListener('click', () => {
        if (isInBloom()) return
        touch(index)
        moves++
        show()
      })
      return bed
    }),
  )
}

function show() {
  beds.forEach((isOpen, index) => (garden.children[index].ariaPressed = isOpen))
  next.hidden = !isInBloom()
  status.textContent = isInBloom()
    ? `Garden ${level} is in bloom after ${moves} ${moves === 1 ? 'touch' : 'touches'}`
    : `Garden ${level}: ${beds.filter((isOpen) => !isOpen).length} still asleep`
}

document.querySelector('.again').addEventListener('click', begin)
next.addEventListener('click', () => {
  level++
  plant()
})
plant()
