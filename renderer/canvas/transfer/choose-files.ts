/** Opens the system's file chooser. The input is in no menu or dialog, so those may close meanwhile. */
export function chooseFiles(
  options: { accept?: string; multiple: boolean },
  onChosen: (files: File[]) => void,
) {
  const input = Object.assign(document.createElement('input'), { type: 'file', hidden: true, ...options })
  input.oncancel = () => input.remove()
  input.onchange = () => {
    input.remove()
    if (input.files?.length) onChosen([...input.files])
  }
  document.body.append(input) // a detached input may be collected before the person has chosen
  input.click()
}
