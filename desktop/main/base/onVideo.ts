/** Work on a project's video, done again when it failed because the member renamed the project meanwhile. */
export async function onVideo<T>(
  videoNow: () => string | null,
  work: (video: string) => Promise<T>,
): Promise<T> {
  const video = videoNow()
  if (!video) throw new Error('the video is gone')
  try {
    return await work(video)
  } catch (error) {
    if ([null, video].includes(videoNow())) throw error
    return onVideo(videoNow, work)
  }
}
