// Takes the arguments out of the process list, where every user of the machine could read the password of a
// connection URL for as long as Ketrel runs. `process.argv` keeps them. Windows shows them all the same.
//
// Imported before anything else: a second launch waits a while for the first one to take its arguments.

process.title = 'ketrel'
