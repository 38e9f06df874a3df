import { ref } from 'vue'
import { errorMessage } from '#main/foundation/failures.ts'

/** A form's work, one run at a time; `problem` holds the text of what it threw. */
export function useSubmit(work: () => Promise<void>) {
  const isBusy = ref(false)
  const problem = ref('')

  async function submit(): Promise<void> {
    if (isBusy.value) return
    isBusy.value = true
    problem.value = ''
    await work().catch(error => (problem.value = errorMessage(error)))
    isBusy.value = false
  }

  return { submit, isBusy, problem }
}
